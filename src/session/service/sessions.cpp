#include "session/service/sessions.h"

#include "base/errors/call_logged.h"
#include "session/service/service_session.h"

namespace app {

sessions_t::sessions_t(service_process_t& process)
    : process_(process), call_taker_(fiber::fiber_spawn(fiber::lasting([this] { take_calls(); }))) {}

sessions_t::~sessions_t() {
    call_taker_->quit();
}

void sessions_t::open(const ref_ptr<ipc_port_t>& frontend, const ipc::session_request_t& request) {
    service_session_t(process_, callers_).connect(frontend, request);
}

void sessions_t::take_calls() {
    process_.node().take_calls();
    while (const auto message = fiber::fiber_receive()) {
        const auto* const call = msg_cast<vorlix::vorlix_node::call_msg_t>(*message, process_.node());
        if (!call)
            continue;
        // Without memory for this one, the next ones still get in.
        const bool is_taken = call_logged("sessions", [&] {
            fiber::fiber_spawn([this, number = call->call, caller = callers_t::key_t(call->caller)] {
                service_session_t(process_, callers_).accept(number, caller);
            });
        });
        if (!is_taken)
            call_logged("sessions", [&] { process_.node().refuse(call->call); });
    }
}

} // namespace app
