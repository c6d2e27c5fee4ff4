#include "ui/messages/message_parts.h"

#include <algorithm>

#include "ui/messages/message_tile.h"

namespace app {

namespace {

constexpr uint32_t look_ms = 1000;
constexpr uint32_t pause_ms = 10000; // who has done nothing for so long isn't interrupted

// It has no button: the session's user may press any key, and only the message's own cross closes it.
class message_dialog_t final : public dialog_t {
public:
    explicit message_dialog_t(msg_channel_store& messages)
        : dialog_t({.width = -1}),
          tile_(&messages, msg_channel_t::session_begin, message_tile_t::closing_t::after_countdown) {
        set_content(tile_);
        tile_.on_change({this, &dialog_t::close});
    }

private:
    message_tile_t tile_;
};

class message_in_session_t final : public session_piece_t {
public:
    message_in_session_t(session_view_t& view, msg_channel_store& messages)
        : view_(view), messages_(messages) {
        for (const uint32_t channel : {msg_channel_t::session_begin, msg_channel_t::session_end})
            messages_.subscribe(channel, this, [] {}); // so that they are there in time
        clock_.start(look_ms);
    }
    ~message_in_session_t() override { messages_.unsubscribe(this); }

private:
    void look() {
        const msg_channel_t* const message = messages_.get(msg_channel_t::session_begin);
        const session_t& session = view_.session();
        if (!message || !session.is_live() ||
            session.elapsed_ms() < std::max(message->delay * 1000, pause_ms) || view_.idle_ms() < pause_ms ||
            view_.has_dialog() || !may_take_keyboard(view_.frame().window()))
            return;
        clock_.stop();
        view_.show_dialog(std::make_unique<message_dialog_t>(messages_));
    }

    session_view_t& view_;
    msg_channel_store& messages_;
    ui_timer_t clock_{{this, &message_in_session_t::look}};
};

} // namespace

std::unique_ptr<session_piece_t> message_in_session(session_view_t& view) {
    msg_channel_store* const messages = view.application().messages();
    return messages ? std::make_unique<message_in_session_t>(view, *messages) : nullptr;
}

std::unique_ptr<widget_t> message_at_end(session_view_t& view) {
    const bool is_usual = view.end_reason() == tramix_user_close || view.end_reason() == vorlix_closed_api;
    return is_usual
               ? std::make_unique<message_tile_t>(view.application().messages(), msg_channel_t::session_end)
               : nullptr;
}

} // namespace app
