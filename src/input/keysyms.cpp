#include "input/keysyms.h"

#include <xkbcommon/xkbcommon.h>

namespace app {

char32_t keysym_character(uint32_t keysym) {
    const bool is_function = keysym >= XKB_KEY_BackSpace && keysym <= 0xffff;
    return is_function ? 0 : xkb_keysym_to_utf32(keysym);
}

bool keysym_is_dead(uint32_t keysym) {
    return keysym >= XKB_KEY_dead_grave && keysym <= XKB_KEY_dead_longsolidusoverlay;
}

} // namespace app
