#include "ui/messages/message_parts.h"

#include <algorithm>

#include "ui/messages/message_tile.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr uint32_t look_ms = 1000;
constexpr uint32_t pause_ms = 10000; // who has done nothing for so long isn't interrupted

// At the lower right corner of the session's window, so that the other screen can still be seen. The keyboard
// stays there: the user may press any key, and only the message's own cross closes it.
class message_corner_t {
public:
    message_corner_t(msg_channel_store& messages, const window_t& session)
        : tile_(&messages, msg_channel_t::session_begin, message_tile_t::closing_t::after_countdown) {
        tile_.on_change({&window_, &window_t::hide});
        window_.show_in_corner(session, 10);
    }

private:
    message_tile_t tile_;
    window_t window_{{.title = "Kelvane", .has_border = false}, tile_};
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
        if (shown_) {
            if (!session.is_live())
                shown_.reset();
            return;
        }
        if (!message || !session.is_live() ||
            session.elapsed_ms() < std::max(message->delay * 1000, pause_ms) || view_.idle_ms() < pause_ms ||
            view_.has_dialog() || !may_take_keyboard(view_.frame().window()))
            return;
        shown_.emplace(messages_, view_.frame().window());
    }

    session_view_t& view_;
    msg_channel_store& messages_;
    ui_timer_t clock_{{this, &message_in_session_t::look}};
    std::optional<message_corner_t> shown_;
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
