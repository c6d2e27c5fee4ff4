#include "net/local_node.h"

#include <algorithm>

#include "base/errors/log.h"
#include "base/text/display_text.h"
#include "net/udp_socket.h"

namespace vorlix {

namespace {

const log_source_t log_source("local_node");

constexpr uint16_t node_port = 667;
constexpr uint32_t resend_ms = 2250;
constexpr uint8_t request_code = 6;
constexpr uint8_t reply_code = 7;

bool read_reply(std::span<const uint8_t> datagram, mac_address_t& out) {
    if (datagram.size() < 1 + out.bytes.size() || datagram[0] != reply_code)
        return false;
    std::ranges::copy(datagram.subspan(1, out.bytes.size()), out.bytes.begin());
    return true;
}

} // namespace

result_t local_node_query(ipv4_t computer, const std::array<uint8_t, 16>& uuid, mac_address_t& out,
                          deadline_t deadline) {
    const endpoint_t node(computer, node_port);
    std::array<uint8_t, 17> request{request_code};
    std::ranges::copy(uuid, request.begin() + 1);

    udp_socket_t socket;
    if (!socket.send_to(node, request))
        return result_aborted;
    for (;;) {
        const deadline_t resend = std::min(deadline, deadline_t(resend_ms));
        fiber::received_t got;
        while ((got = fiber::fiber_wait_for<udp_socket_t::data_msg_t, error_msg_t>(socket, resend)).message) {
            if (const auto* error = got.as<error_msg_t>())
                return error->result;
            const auto& reply = *got.as<udp_socket_t::data_msg_t>();
            if (reply.source == node && read_reply(reply.bytes, out)) {
                log_write_l6(
                    log_source, "node %S has the hardware address %S", uuid_to_string(uuid), out.to_string());
                return result_success;
            }
            log_write_l6(log_source,
                         "%S sends %u bytes that are no reply",
                         reply.source.to_string(),
                         reply.bytes.size());
        }
        if (!got.timed_out)
            return result_quit;
        if (deadline.left() == 0)
            return result_timeout;
        log_write_l6(log_source, "%S doesn't answer, and is asked again", node.to_string());
        socket.send_to(node, request);
    }
}

} // namespace vorlix
