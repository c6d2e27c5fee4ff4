#pragma once

#include <optional>

#include "services/telemetry_events.h"

namespace app {

// What a viewer's window sends to its service or to the other computer, as an event for telemetry, where it
// is one. All of them are rows of the table in usage_events.cpp.
void note_usage(telemetry_event_queue_t& events, const packet_t& record);

// What it sends to neither.
void note_waking(telemetry_event_queue_t& events); // the other computer is to be switched on
void note_pointer_followed(telemetry_event_queue_t& events, bool is_on);
struct used_session_t {
    uint32_t wanted_channels = 0, channels = 0; // masks
    uint32_t quality = 0;
    bool is_lossless = false, is_adaptive = false;
    std::optional<bool> is_direct = {};
};
void note_settings(telemetry_event_queue_t& events, const used_session_t& session); // at its end

} // namespace app
