#include "display/line_room.h"

#include <algorithm>
#include <utility>

namespace app {

void line_room_t::set_full(bool on, uint64_t now_ms) {
    if (std::exchange(is_full_, on) == on || on || sent_ == 0)
        return;
    const uint64_t carried = sent_ * frame_ms / std::max<uint64_t>(now_ms - since_ms_, 1);
    // What is little says little: the line may have been full of something else.
    if (sent_ >= bytes_ / 4 || carried > bytes_)
        bytes_ = static_cast<uint32_t>(std::clamp<uint64_t>((bytes_ + carried) / 2, least, most));
    sent_ = 0;
}

void line_room_t::add_sent(uint32_t bytes, bool is_all, uint64_t now_ms) {
    if (sent_ == 0 || now_ms > since_ms_ + news_ms) {
        if (sent_ > 0 && !is_all)
            bytes_ = std::min(bytes_ * 2, most);
        sent_ = 0;
        since_ms_ = now_ms;
    }
    sent_ += bytes;
}

} // namespace app
