#pragma once

#include "feature/service_feature.h"

namespace app {

// For a session's service: programs here reach the other computer's network, and the other way round. The
// viewer's rules say where, and the host's user whether. tunnel_records.h shows the conversation.
std::unique_ptr<service_feature_t> port_forwarding(service_line_t& line);

} // namespace app
