#pragma once

#include <cstdint>

#include "base/names.h"

namespace app {

// How much the next frame may take, so that a letter never waits long behind it: about what the line carries
// in 40 ms. It shows that by how long it stays full. As long as it doesn't, each frame may take twice as much
// as the one before.
class line_room_t {
public:
    uint32_t bytes() const { return bytes_; }
    bool is_full() const { return is_full_; }

    void set_full(bool on, uint64_t now_ms);
    // `is_all`: the frame had nothing more to send.
    void add_sent(uint32_t bytes, bool is_all, uint64_t now_ms);

private:
    static constexpr uint32_t least = 2 * 1024;
    static constexpr uint32_t first = 16 * 1024; // a quarter of a second for the thinnest line
    static constexpr uint32_t most = 16 * 1024 * 1024;
    static constexpr uint64_t frame_ms = 40;
    static constexpr uint64_t news_ms = 3; // until word has come that a frame has filled the line

    uint32_t bytes_ = first;
    bool is_full_ = false;
    uint64_t sent_ = 0; // of which it isn't known yet whether it fills the line, since:
    uint64_t since_ms_ = 0;
};

} // namespace app
