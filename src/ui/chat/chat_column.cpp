#include "config/setting.h"
#include "ui/chat/chat_panel.h"
#include "ui/chat/chat_parts.h"
#include "ui/toolkit/texts.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

class chat_column_t final : public caller_panel_t {
public:
    explicit chat_column_t(config_store_t& settings)
        : caller_panel_t(tr("kl.accept.context.chat")),
          comes_to_top_(settings, layer_id_t::none, "kl.ui.to_top_on_chat"),
          panel_([this] { tell_news(comes_to_top_.get()); }) {
        add(grow(panel_));
    }

    void set_session(accept_session_t* session) override {
        chat_ = session ? session->find<chat_t>() : nullptr;
        panel_.set_chat(chat_);
        refresh();
    }
    void refresh() override {
        if (chat_) // else what was said stays
            set_there(chat_->is_there());
        panel_.refresh();
    }
    bool is_written_in() const override { return panel_.is_written_in(); }
    void on_shown() override {
        if (may_take_keyboard(panel_))
            panel_.grab_focus();
    }

private:
    const setting_t<bool> comes_to_top_;
    chat_t* chat_ = nullptr;
    chat_panel_t panel_;
};

} // namespace

std::unique_ptr<caller_panel_t> chat_column(config_store_t& settings) {
    return std::make_unique<chat_column_t>(settings);
}

} // namespace app
