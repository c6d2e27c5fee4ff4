#pragma once

#include <cstdint>

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// An icon on the user's desktop that calls a computer.
struct desktop_shortcut_t {
    string_t name; // "" for the address
    string_t address;
    string_t picture; // a file; the program's icon where there is none
    uint32_t id = 0;  // of the computer, where the relay has given it one

    // Replaces the one that leads to the same computer. Where it can't be written, only the log tells. The
    // SVG is for icon themes that don't know the program.
    void save(char_view_t program_icon) const;
};

} // namespace app
