#pragma once

#include "feature/service_feature.h"

namespace app {

// For a session's service: both computers get an interface, and each reaches the other's address there. The
// viewer starts it. vpn_records.h shows the conversation.
std::unique_ptr<service_feature_t> vpn(service_line_t& line);
bool vpn_is_possible(service_process_t& process); // on this computer

} // namespace app
