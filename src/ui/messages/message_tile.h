#pragma once

#include <optional>

#include "services/messages.h"
#include "ui/toolkit/layout.h"
#include "ui/toolkit/poster.h"
#include "ui/toolkit/timer.h"

namespace app {

// Shows the relay's message for one channel, for as long as there is one; else it takes no room.
//
//   +--------------------------+
//   |                        x |      the whole of it may be a link, and go by that, too
//   |  Title                   |
//   |  and what there is to    |
//   |  say, or a picture       |
//   +--------------------------+
class message_tile_t : public column_t {
public:
    // Where it comes unasked, it can always be closed, but only after a while if the message wants that.
    enum class closing_t { at_once, after_countdown };
    // application_t::messages(), of which some processes have none.
    message_tile_t(msg_channel_store* messages, uint32_t channel, closing_t closing = closing_t::at_once);
    ~message_tile_t() override;

    bool is_shown() const { return shown_.has_value(); }
    void on_change(callable_t<void()> changed) { changed_ = std::move(changed); } // of is_shown()

private:
    void refresh();
    void show(const msg_channel_t& message);
    extent_t size_of(const msg_channel_t& message) const;
    void follow_link();
    void close(msg_channel_t::event_t by);
    void count_down();

    msg_channel_store* const messages_; // null where the process has none
    const uint32_t channel_;
    const closing_t closing_;
    std::optional<msg_channel_t> shown_;
    bool is_clicked_ = false;
    uint32_t seconds_left_ = 0;
    callable_t<void()> changed_;

    label_t countdown_{"", {.font = "DejaVu Sans Light Bold 12"}};
    closing_cross_t cross_{[this] { close(msg_channel_t::event_t::closed); }};
    label_t title_{"", {.font = "DejaVu Sans Light 12", .wraps = true}};
    label_t text_{"", {.font = "DejaVu Sans Light 10", .wraps = true}};
    poster_t poster_;
    ui_timer_t clock_{{this, &message_tile_t::count_down}};
};

} // namespace app
