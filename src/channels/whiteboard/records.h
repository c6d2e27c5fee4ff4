#pragma once

#include "base/system/color.h"
#include "protocol/peer/records.h"

// How a viewer draws on the other screen: he tells his tool, where he presses the pen down, and where he
// lifts it. In between his pointer carries it. All have their place among his keys and moves.
namespace peer {

enum class whiteboard_tool_t : uint8_t {
    none, // his pointer is the desktop's
    free_hand,
    line,
    rectangle,
    filled_rectangle,
    circle,
    filled_circle,
    arrow,
    filled_arrow,
    erase,     // what he touches
    erase_all, // at once; he keeps the tool that he has
    control,   // the same as none, which travels instead
};

struct whiteboard_begin_t : record_class_t<whiteboard_begin_t, 60, 1> {
    uint8_t red = 0, green = 0, blue = 0, alpha = 0;
    uint32_t x = 0, y = 0; // on the monitor that he sees

    void fields(record_io_t& io) override { io.u8(red, green, blue, alpha).varint(x, y); }
};

struct whiteboard_end_t : record_class_t<whiteboard_end_t, 61, 1> {
    uint32_t x = 0, y = 0;
    bool is_cancelled = false;

    void fields(record_io_t& io) override { io.varint(x, y).boolean(is_cancelled); }
};

struct whiteboard_tool_record_t : record_class_t<whiteboard_tool_record_t, 62, 1> {
    whiteboard_tool_t tool = whiteboard_tool_t::none;

    void fields(record_io_t& io) override { io.u8(tool); }
};

} // namespace peer
