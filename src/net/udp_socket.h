#pragma once

#include <cstdint>
#include <span>

#include "base/errors/log.h"
#include "base/threads/waitable.h"
#include "net/endpoint.h"
#include "net/stream.h"

namespace vorlix {

// Sends and receives IPv4 datagrams. The fiber that makes it receives a data_msg_t for each one, also for
// those that hold nothing, and an error_msg_t when the system fails to give one; the socket stays in use.
//
// What fails is logged and returns false. Endpoints are IPv4 addresses with one port.
class udp_socket_t : public fiber::port_actor_t {
public:
    FIBER_NOTICE(data_msg_t, (blob_t, bytes), (endpoint_t, source));

    udp_socket_t();
    ~udp_socket_t() override;

    bool bind(const endpoint_t& address); // 0.0.0.0 for all of this computer's
    bool send_to(const endpoint_t& receiver, std::span<const uint8_t> bytes);

    // On every network interface; true when at least one of them takes part.
    bool join_group(const endpoint_t& group);

    bool set_multicast_interface(int32_t index); // by which that leaves, whatever the routes say
    bool set_receive_buffer(int bytes); // for many that come at once; only root gets more than the usual
    bool set_broadcast(bool on);        // whether it may send to broadcast addresses

private:
    void receive();

    log_source_t log_{"udp"};
    fd_handle_t socket_;
};

} // namespace vorlix
