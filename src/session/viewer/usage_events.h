#pragma once

#include <optional>

#include "services/telemetry_events.h"
#include "session/viewer/peer_settings.h"

namespace app {

// What a viewer's window sends to its service or to the other computer, as an event for telemetry where it is
// one: see the table in usage_events.cpp.
void note_usage(const packet_t& record);

// How a session was, at its end. The masks are of the channels that it has asked for, and that it had.
void note_settings(const peer_settings_t& settings, uint32_t wanted_channels, uint32_t channels,
                   std::optional<bool> is_direct);

} // namespace app
