#pragma once

#include "services/telemetry_events.h"

namespace app {

// What a viewer's window sends to its service or to the other computer, as an event for telemetry, where it
// is one. All of them are rows of the table in usage_events.cpp.
void note_usage(telemetry_event_queue_t& events, const packet_t& record);

} // namespace app
