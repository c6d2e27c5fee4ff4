#include "session/peer_settings.h"

namespace app {

view_mode_t view_mode_from_setting(uint32_t number) {
    return number <= static_cast<uint32_t>(view_mode_t::stretch) ? view_mode_t{static_cast<int>(number)}
                                                                 : view_mode_t::shrink;
}

// Both ways: files have 1 shrink and 2 stretch, menus the other way round.
static uint32_t turn(uint32_t number) {
    return number == 1 ? 2 : number == 2 ? 1 : number;
}
uint32_t view_mode_to_menu(view_mode_t mode) {
    return turn(static_cast<uint32_t>(mode));
}
view_mode_t view_mode_from_menu(uint32_t number) {
    return view_mode_from_setting(turn(number));
}

} // namespace app
