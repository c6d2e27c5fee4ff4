#include "ui/chat/chat_panel.h"

#include <algorithm>

#include "desktop/open.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/spoken.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr uint32_t rest_ms = 50; // for clicks and keys, however much is said

} // namespace

chat_panel_t::chat_panel_t(callable_t<void()> heard)
    : column_t({.panel = {.background = white}}), heard_(std::move(heard)) {
    send_.set_tooltip(tr("kl.chat.send"));
    log_.set_tooltip(tr("kl.cfg.priv.chat"));
    name_field(text_, tr("kl.accept.context.chat"));
    text_.on_enter({this, &chat_panel_t::send});
    add(grow(said_), rule(), row({}, grow(text_), column({}, filler(), centered(send_), centered(log_))));
}

void chat_panel_t::set_chat(chat_t* chat) {
    if (chat == chat_)
        return;
    take();
    chat_ = chat;
    seen_ = 0;
    refresh();
}

void chat_panel_t::refresh() {
    send_.set_enabled(chat_ && chat_->can_send());
    log_.set_visible(chat_ && chat_->has_log());
    if (!is_resting_)
        take();
}

void chat_panel_t::take() {
    rest_.stop();
    is_resting_ = false;
    const auto entries = chat_ ? chat_->entries(seen_) : std::vector<chat_history_t::entry_t>();
    if (entries.empty())
        return;
    said_.add(entries);
    is_resting_ = true;
    rest_.start(rest_ms);
    const auto last = std::find_if(entries.rbegin(), entries.rend(), [](const auto& entry) {
        return entry->kind == chat_entry_t::kind_t::theirs;
    });
    if (last == entries.rend())
        return;
    announce(*this, string_format("%S: %S", (*last)->author, (*last)->text)); // in a flood, the newest
    heard_();
}

void chat_panel_t::send() {
    text_.finish_input(); // the button takes no word away from him
    if (chat_ && chat_->send(text_.text()))
        text_.set_text({});
}

void chat_panel_t::open_log() {
    if (chat_)
        chat_->open_log([](const string_t& path) { open_path(path); });
}

} // namespace app
