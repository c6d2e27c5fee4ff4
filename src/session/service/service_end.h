#pragma once

#include "session/service/service_session.h"

namespace app {

// What one side's service does in a session, until the sides are switched. All on the session's fiber.
class service_end_t {
public:
    explicit service_end_t(service_session_t& session) : session_(session) {}
    virtual ~service_end_t() = default;
    service_end_t(const service_end_t&) = delete;
    service_end_t& operator=(const service_end_t&) = delete;

    virtual session_side_t side() const = 0;
    virtual std::vector<service_route_t> routes() = 0; // beside those of the session itself

    virtual void on_connected() = 0; // the two services are
    virtual bool
    on_notice(const peer::notice_t& notice) = 0; // true: it was for this service, and goes no further
    virtual bool on_notice(const local::notice_t& notice) = 0;
    virtual void on_local_end(const local::end_t& end) = 0; // the user here, or his process, ends it
    virtual void on_local_gone() = 0;                       // without a word
    virtual void on_time_over() = 0;                        // of the state
    virtual void on_second() {}                             // while the session runs
    virtual bool is_line_stuck() const = 0;                 // see local::line_t
    virtual bool handle(const fiber::msg_t& /*message*/) { return false; }

    virtual void on_closing() {} // the process here may still have something to read
    virtual void on_closed() {}  // the connection has gone

protected:
    // A process for this session, or why there is none. It comes from a fiber that goes on beside this one.
    FIBER_MSG(process_msg_t, (ref_ptr<ipc_port_t>, link), (result_t, why_none));

    // The other user: as he calls himself, and by what the relay vouches for.
    local::person_t person(uint32_t id, const string_t& address, const string_t& name,
                           const blob_t& picture) const;

    service_session_t& session_;
};

} // namespace app
