#include "ui/chat/chat_panel.h"
#include "ui/chat/chat_parts.h"
#include "ui/toolkit/popup.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr extent_t popup_size = {300, 400};
constexpr uint32_t blink_ms = 800;
constexpr int most_blinks = 5; // the last one leaves the mark

class chat_button_t final : public session_piece_t {
public:
    explicit chat_button_t(session_view_t& view)
        : view_(view), button_({.drawing = {"speech_bubble", 20}, .badge = {"circle_filled", 10, alert_red}},
                               {this, &chat_button_t::toggle}),
          panel_({this, &chat_button_t::on_heard}), popup_(panel_) {
        button_.set_tooltip(tr("kl.chat.tooltip"));
        panel_.set_size(popup_size);
        popup_.on_seen({this, &chat_button_t::on_popup});
        add(button_);
        panel_.set_chat(view.session().find<chat_t>());
    }

    void refresh() override {
        const chat_t* const chat = view_.session().find<chat_t>();
        set_visible(chat && chat->is_there());
        panel_.refresh();
    }
    bool stays() const override { return true; } // somebody may have been writing
    const char* unfinished() const override { return panel_.is_written_in() ? "kl.dlg.unsaved.%s" : nullptr; }

private:
    void toggle() {
        if (popup_.is_visible())
            return popup_.hide();
        if (popup_.is_closed_by(button_))
            return;
        end_blinking();
        button_.show_badge(false);
        popup_.show_under(button_);
        panel_.grab_focus();
    }

    void on_popup(bool is_seen) {
        if (is_seen == is_open_)
            return;
        is_open_ = is_seen;
        button_.set_on(is_seen);
        view_.on_menu(is_seen);
    }

    void on_heard() {
        if (popup_.is_visible())
            return;
        blinks_ = 0;
        blink();
        blinking_.start(blink_ms);
        view_.hold_header(true);
        if (!view_.frame().window().has_focus())
            view_.frame().window().ask_for_attention();
    }
    void blink() {
        button_.show_badge(blinks_ % 2 == 0);
        if (++blinks_ == most_blinks)
            end_blinking();
    }
    void end_blinking() {
        blinking_.stop();
        view_.hold_header(false);
    }

    session_view_t& view_;
    icon_button_t button_;
    chat_panel_t panel_;
    popup_t popup_;
    bool is_open_ = false;
    int blinks_ = 0;
    ui_timer_t blinking_{{this, &chat_button_t::blink}};
};

} // namespace

std::unique_ptr<session_piece_t> chat_button(session_view_t& view) {
    return std::make_unique<chat_button_t>(view);
}

} // namespace app
