#pragma once

#include "feature/service_feature.h"

namespace app {

// For all sessions of a service: programs here reach the other computer's network, and the other way round.
// The viewer's rules say where, and the host's user whether. tunnel_records.h shows the conversation.
service_feature_maker_t port_forwarding();

} // namespace app
