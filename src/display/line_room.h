#pragma once

#include <algorithm>
#include <cstdint>

#include "base/names.h"

namespace app {

// How much the next frame may take, so that a letter never waits long behind it: about what the line carries
// in 40 ms. It shows that by how long it stays full. As long as it doesn't, each frame may take twice as much
// as the one before. A router on the way may take seconds of it before the line is full: then the viewer
// shows it, by seeing his pictures late.
class line_room_t {
public:
    uint32_t bytes() const { return std::min(bytes_, shown_in_time_); }
    bool is_full() const { return is_full_; }

    void set_full(bool on, uint64_t now_ms);
    // `is_all`: the frame had nothing more to send.
    void add_sent(uint32_t bytes, bool is_all, uint64_t now_ms);
    // A frame has come, so much later than the quickest one. These bytes were on their way by then.
    void set_late(uint32_t bytes, uint64_t late_ms);
    // How much of it fills the line, if a small frame takes so long to be shown, and no more.
    uint64_t most_on_the_way(uint64_t least_ms) const {
        return shown_in_time_ == most ? UINT64_MAX : shown_in_time_ * (least_ms + 2 * frame_ms) / frame_ms;
    }

private:
    static constexpr uint32_t least = 2 * 1024;
    static constexpr uint32_t first = 16 * 1024; // a quarter of a second for the thinnest line
    static constexpr uint32_t most = 16 * 1024 * 1024;
    static constexpr uint64_t frame_ms = 40;
    static constexpr uint64_t news_ms = 3; // until word has come that a frame has filled the line

    uint32_t bytes_ = first;
    uint32_t shown_in_time_ = most; // as far as is known
    bool is_full_ = false;
    uint64_t sent_ = 0; // of which it isn't known yet whether it fills the line, since:
    uint64_t since_ms_ = 0;
};

} // namespace app
