#pragma once

#include <map>

#include "relay/vorlix_client.h"
#include "services/message_records.h"

namespace app {

using namespace base;

// One line of JSON, for the relay. The time counts for all events but the first.
string_t client_event_text(const ipc::client_event_t& event, uint64_t ms_since_shown);

// Tells the relay what users have done with its messages, where these ask for it.
class client_event_reporter_t {
public:
    void report(vorlix::vorlix_client& relay, const ipc::client_event_t& event);

private:
    const log_source_t log_{"client events"};
    std::map<uint32_t, uint64_t> shown_; // when, by monotonic_ms(), by the channel
};

} // namespace app
