/*
 * Keeps two estimates of what a frame may take, one from how long the line stays full and one from
 * how late frames are shown; the smaller one counts.
 */
#include "display/line_room.h"

#include <algorithm>
#include <utility>

namespace app {

void line_room_t::set_full(bool on, uint64_t now_ms) {
    if (std::exchange(is_full_, on) == on || on || sent_ == 0)
        return;
    // Scales what was sent to 40 ms: 30,000 bytes in 120 ms make 10,000. The cap at three times
    // the estimate lets the mean below at most double it.
    const uint64_t carried =
        std::min<uint64_t>(sent_ * frame_ms / std::max<uint64_t>(now_ms - since_ms_, 1), bytes_ * 3);
    // What is little says little: the line may have been full of something else.
    if (sent_ >= bytes_ / 4 || carried > bytes_)
        bytes_ = static_cast<uint32_t>(std::clamp<uint64_t>((bytes_ + carried) / 2, least, most));
    sent_ = 0;
}

void line_room_t::add_sent(uint32_t bytes, bool is_all, uint64_t now_ms) {
    if (sent_ == 0 || now_ms > since_ms_ + news_ms) {
        if (!is_all && sent_ >= bytes_ / 2)
            bytes_ = std::min(bytes_ * 2, most);
        sent_ = 0;
        since_ms_ = now_ms;
    }
    sent_ += bytes;
}

void line_room_t::set_late(uint32_t bytes, uint64_t late_ms) {
    if (late_ms > 2 * frame_ms)
        shown_in_time_ = std::max(static_cast<uint32_t>(bytes * frame_ms / late_ms), least);
    else if (bytes >= shown_in_time_ / 2)
        shown_in_time_ = std::min(shown_in_time_ * 2, most);
}

} // namespace app
