#pragma once

#include "feature/service_feature.h"

namespace app {

// For all sessions of a service: both computers get an interface, and each reaches the other's address there.
// The viewer starts it. vpn_records.h shows the conversation.
service_feature_maker_t vpn();
bool vpn_is_possible(service_process_t& process); // on this computer

} // namespace app
