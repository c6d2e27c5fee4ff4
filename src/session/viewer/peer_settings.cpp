#include "session/viewer/peer_settings.h"

namespace app {

view_mode_t view_mode_from_setting(uint32_t number) {
    return number <= static_cast<uint32_t>(view_mode_t::stretch) ? view_mode_t{static_cast<int>(number)}
                                                                 : view_mode_t::shrink;
}

} // namespace app
