#pragma once

#include "display/x_dispatcher.h"
#include "relay/packets/machine.h"

namespace app {

// What the relay network wants to know of this computer. It starts two programs, and may take a second.
vorlix::machine_info_t describe_machine(x_dispatcher_t& x11);

} // namespace app
