#pragma once

#include <cstdint>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/text/string.h"
#include "display/x_dispatcher.h"

namespace app {

struct xkb_layout_names_t {
    string_t layout;  // "de"
    string_t variant; // "nodeadkeys", or empty
};

// The layouts of a keyboard by their numbers, which travel: 1 to 164, 0 for one that has none.
uint32_t xkb_to_keyboard_layout(const xkb_layout_names_t& names);
string_t keyboard_layout_name(uint32_t number); // "en_us", else "unknown"

// The layouts of a keymap, by their groups, from the name of its symbols: "pc+us+ru:2+inet(evdev)".
std::vector<xkb_layout_names_t> parse_symbols_name(const string_t& name);

// Follows the layout that is active here, and tells its number: at once, and whenever it changes.
class keyboard_layout_watch_t {
public:
    enum class keyboard_t {
        user,     // the one used last: on the viewing side
        injected, // the one that viewers type on: on the side that is seen
    };
    using listener_t = callable_t<void(uint32_t number)>; // on "x11"

    keyboard_layout_watch_t(x_dispatcher_t& x11, keyboard_t keyboard, listener_t listener);
    ~keyboard_layout_watch_t();

private:
    void read();

    const log_source_t log_{"keyboard layout"};
    x_dispatcher_t& x11_;
    const keyboard_t keyboard_;
    const listener_t listener_;
    uint32_t number_ = UINT32_MAX; // told last; only "x11" touches it
};

} // namespace app
