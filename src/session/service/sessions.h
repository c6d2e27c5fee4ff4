#pragma once

#include <cstdint>

#include "actor/fiber.h"
#include "feature/service_process.h"
#include "session/service/callers.h"

namespace app {

// All sessions of the service: those that its users open, and those in which others see this computer.
//
//   sessions_t sessions(process);            takes the node's calls from now on
//   sessions.open(frontend, *request);       on the fiber that serves this link
class sessions_t {
public:
    explicit sessions_t(service_process_t& process); // on a fiber that outlives it
    ~sessions_t(); // ends those that others have opened; the users' own end with their fibers, before that
    sessions_t(const sessions_t&) = delete;
    sessions_t& operator=(const sessions_t&) = delete;

    // Returns when the session is over. Both users have been told why, then.
    void open(const ref_ptr<ipc_port_t>& frontend, const ipc::session_request_t& request);

private:
    void take_calls();

    service_process_t& process_;
    callers_t callers_;
    ref_ptr<fiber::fiber_t> call_taker_;
};

} // namespace app
