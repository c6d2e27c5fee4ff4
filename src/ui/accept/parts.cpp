#include "ui/accept/parts.h"

#include <algorithm>

#include "base/system/user.h"
#include "ui/chat/chat_parts.h"
#include "ui/files/file_parts.h"

namespace app {

namespace {

constexpr caller_parts_t::panel_t panels[] = {chat_column, file_column};

constexpr button_style_t tab_style(bool has_news) {
    button_style_t style = staying;
    style.size = {-1, 35};
    if (has_news)
        style.end_drawing = {"circle_filled", 10, alert_red};
    return style;
}

} // namespace

const caller_parts_t caller_parts = {.panels = panels};

caller_panels_t::caller_panels_t(config_store_t& settings, callable_t<void(bool)> told) {
    set_size({300, -1});
    add(strip_, rule());
    std::vector<const widget_t*> all;
    for (const caller_parts_t::panel_t part : caller_parts.panels) {
        auto made = part(settings);
        if (!made)
            continue;
        entries_.push_back(std::make_unique<entry_t>());
        entry_t& entry = *entries_.back();
        entry.panel = std::move(made);
        entry.button = std::make_unique<button_t>(
            entry.panel->title, group_, [this, &entry] { select(entry); }, tab_style(false));
        entry.panel->on_news([this, &entry, told](bool comes_to_top) {
            mark(entry, !is_seen_ || &entry != selected_);
            told(comes_to_top);
        });
        strip_.add(grow(*entry.button));
        add(grow(*entry.panel));
        all.push_back(entry.panel.get());
    }
    share_width(all);
    strip_.set_visible(!is_system_user()); // the first is all that a login screen needs
    refresh();
}

void caller_panels_t::set_session(accept_session_t* session) {
    for (const auto& entry : entries_)
        entry->panel->set_session(session);
    refresh();
}

void caller_panels_t::refresh() {
    for (const auto& entry : entries_) {
        entry->panel->refresh();
        entry->button->set_visible(entry->panel->is_there());
    }
    const auto first =
        std::ranges::find_if(entries_, [](const auto& entry) { return entry->panel->is_there(); });
    set_visible(first != entries_.end());
    if (first != entries_.end() && (!selected_ || !selected_->panel->is_there()))
        select(**first);
}

void caller_panels_t::set_seen(bool on) {
    if (std::exchange(is_seen_, on) != on && on && selected_ && selected_->has_news)
        select(*selected_);
}

bool caller_panels_t::is_written_in() const {
    return std::ranges::any_of(entries_, [](const auto& entry) { return entry->panel->is_written_in(); });
}

void caller_panels_t::select(entry_t& entry) {
    selected_ = &entry;
    entry.button->set_on(true);
    for (const auto& other : entries_)
        other->panel->set_visible(other.get() == &entry);
    if (!is_seen_)
        return;
    mark(entry, false);
    entry.panel->on_shown();
}

void caller_panels_t::mark(entry_t& entry, bool on) {
    if (std::exchange(entry.has_news, on) != on)
        entry.button->set_style(tab_style(on));
}

} // namespace app
