/*
 * Wraps a non-blocking IPv4 datagram socket whose arrivals become messages to its owner. The
 * constructor has the scheduler watch the descriptor, each wake-up reads one datagram, and the
 * destructor ends the watch. Sending and the settings go straight to the system on the caller's
 * thread and report failure by their return value. Nothing is queued here for sending, so a
 * datagram that the system refuses is gone unless the caller sends it again.
 */
#include "net/udp_socket.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

#include "actor/scheduler.h"
#include "base/net/host.h"

namespace vorlix {

namespace {

constexpr size_t max_datagram = 65535;

// The endpoint gives port and address in the computer's byte order and the system wants network
// order, hence the conversions; receive() turns them back.
sockaddr_in socket_address(const endpoint_t& endpoint) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(endpoint.first_port());
    address.sin_addr.s_addr = htonl(endpoint.ipv4().value());
    return address;
}

} // namespace

// Non-blocking, because receive() runs from the scheduler's watch, where a blocking read would
// hold up the fibers. Close-on-exec keeps programs started from here from inheriting the socket.
udp_socket_t::udp_socket_t() : socket_(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {
    // The callback holds a bare this, so the watch must not outlive the object; the destructor
    // sees to that.
    if (socket_.is_valid())
        scheduler().watch_add(socket_, poll_read | poll_error, [this](uint32_t) { receive(); });
    else
        log_write_l4(log_, "there is no socket (%i)", errno);
}

udp_socket_t::~udp_socket_t() {
    // This runs before the members are destroyed, so the watch ends while the descriptor still
    // exists.
    if (socket_.is_valid())
        scheduler().watch_remove(socket_);
}

bool udp_socket_t::bind(const endpoint_t& endpoint) {
    const sockaddr_in address = socket_address(endpoint);
    if (endpoint.kind() == endpoint_kind_t::ipv4 &&
        ::bind(socket_.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0)
        return true;
    log_write_l4(log_, "can't bind to %S (%i: %s)", endpoint.to_string(), errno, std::strerror(errno));
    return false;
}

bool udp_socket_t::send_to(const endpoint_t& receiver, std::span<const uint8_t> bytes) {
    if (receiver.kind() != endpoint_kind_t::ipv4) {
        log_write_l4(log_, "%S is no IPv4 address", receiver.to_string());
        return false;
    }
    const sockaddr_in address = socket_address(receiver);
    // Zero counts as success, since that is what sendto returns for an empty datagram.
    if (sendto(socket_.fd(),
               bytes.data(),
               bytes.size(),
               0,
               reinterpret_cast<const sockaddr*>(&address),
               sizeof(address)) >= 0)
        return true;
    log_write_l4(log_, "can't send to %S (%i: %s)", receiver.to_string(), errno, std::strerror(errno));
    return false;
}

// Joining is tried on each interface by itself. One that already takes part fails, so a repeated
// call returns true only if it finds an interface that is new to the group.
bool udp_socket_t::join_group(const endpoint_t& group) {
    array_t<network_interface_t> interfaces;
    if (!network_interfaces_enumerate(interfaces))
        return false;

    bool is_done = false;
    for (const network_interface_t& interface : interfaces) {
        const sockaddr_in address = socket_address(group);
        group_req request{};
        request.gr_interface = static_cast<uint32_t>(interface.index);
        // The field has room for larger addresses than IPv4 ones, so only the size of the source
        // is copied; the rest stays zero.
        std::memcpy(&request.gr_group, &address, sizeof(address));
        if (setsockopt(socket_.fd(), IPPROTO_IP, MCAST_JOIN_GROUP, &request, sizeof(request)) == 0)
            is_done = true;
        else
            log_write_l4(log_,
                         "can't join the group on interface %i (%i: %s)",
                         interface.index,
                         errno,
                         std::strerror(errno));
    }
    return is_done;
}

bool udp_socket_t::set_multicast_interface(int32_t index) {
    ip_mreqn request{};
    // Only the index is filled in; with it set, the system chooses the interface by number and
    // needs no address.
    request.imr_ifindex = index;
    if (setsockopt(socket_.fd(), IPPROTO_IP, IP_MULTICAST_IF, &request, sizeof(request)) == 0)
        return true;
    log_write_l4(log_, "can't send by interface %i (%i: %s)", index, errno, std::strerror(errno));
    return false;
}

bool udp_socket_t::set_receive_buffer(int bytes) {
    // The first option may exceed the system's limit but needs privileges. Without them the second
    // is tried, which the system quietly caps, so true doesn't mean that the full size was
    // granted.
    return setsockopt(socket_.fd(), SOL_SOCKET, SO_RCVBUFFORCE, &bytes, sizeof(bytes)) == 0 ||
           setsockopt(socket_.fd(), SOL_SOCKET, SO_RCVBUF, &bytes, sizeof(bytes)) == 0;
}

bool udp_socket_t::set_broadcast(bool on) {
    // The option is read as an int, so a bool's address would not do.
    const int value = on;
    if (setsockopt(socket_.fd(), SOL_SOCKET, SO_BROADCAST, &value, sizeof(value)) == 0)
        return true;
    log_write_l4(log_, "broadcast can't be %i (%i: %s)", value, errno, std::strerror(errno));
    return false;
}

// One at a time: whoever floods this computer must not keep the fibers from running.
void udp_socket_t::receive() {
    // An IPv4 datagram carries at most 65507 bytes, so none is cut off here.
    uint8_t buffer[max_datagram];
    sockaddr_in source{};
    socklen_t size = sizeof(source);
    const ssize_t count =
        recvfrom(socket_.fd(), buffer, sizeof(buffer), 0, reinterpret_cast<sockaddr*>(&source), &size);
    if (count < 0) {
        // Taken before the logging, which may change errno.
        const result_t error = errno_to_result(errno);
        if (errno == EAGAIN) // the datagram was damaged
            return;
        log_write_l4(log_, "can't receive (%S)", error.to_string());
        return send<error_msg_t>(error);
    }
    const endpoint_t sender(ipv4_t(ntohl(source.sin_addr.s_addr)), ntohs(source.sin_port));
    // Zero is no end of a stream here; the empty datagram is still passed on below.
    if (count == 0)
        log_write_l4(log_, "%S has sent an empty datagram", sender.to_string());
    send<data_msg_t>(blob_t({buffer, static_cast<size_t>(count)}), sender);
}

} // namespace vorlix
