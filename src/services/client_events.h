#pragma once

#include <deque>

#include "relay/vorlix_client.h"
#include "services/message_records.h"

namespace app {

using namespace base;

// One line of JSON, for the relay.
string_t client_event_text(const ipc::client_event_t& event);

// Tells the relay what users have done with its messages, where these ask for it. What they do without a line
// to it waits for the next one.
class client_event_reporter_t {
public:
    void report(vorlix::vorlix_client& relay, const ipc::client_event_t& event);
    void send(vorlix::vorlix_client& relay);

private:
    const log_source_t log_{"client events"};
    std::deque<string_t> waiting_;
};

} // namespace app
