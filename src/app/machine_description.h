#pragma once

#include "display/x_dispatcher.h"
#include "relay/packets/machine.h"

namespace app {

// What the relay network wants to know of this computer. It starts two programs, and may take a second.
vorlix::machine_info_t describe_machine(x_dispatcher_t& x11);

// What stands behind the first or the last colon of the first line that holds `mark`. "Unknown" without one.
string_t find_after_first_colon(char_view_t text, char_view_t mark);
string_t find_after_last_colon(char_view_t text, char_view_t mark);

} // namespace app
