/*
 * Listens on a netlink socket for changes to links and IPv4 or IPv6 addresses, and turns each
 * burst of them into one changed_msg_t. The constructor opens, binds and watches the socket; where
 * it can't bind, it closes the socket, and the destructor finds nothing to unwatch.
 */
#include "net/address_watch.h"

#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <array>
#include <cerrno>
#include <cstring>

#include "actor/scheduler.h"

namespace vorlix {

address_watch_t::address_watch_t()
    : socket_(socket(AF_NETLINK, SOCK_RAW | SOCK_NONBLOCK | SOCK_CLOEXEC, NETLINK_ROUTE)) {
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    address.nl_groups = RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
    if (bind(socket_.fd(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0) {
        log_write_l4("address watch", "changes will go unnoticed (%i: %s)", errno, std::strerror(errno));
        socket_.close();
        return;
    }
    scheduler().watch_add(socket_, poll_read, [this](uint32_t) {
        std::array<uint8_t, 8192> news; // what they say is read from the system afterwards
        // ENOBUFS only says that some news was lost, so reading goes on until the queue is empty.
        while (recv(socket_.fd(), news.data(), news.size(), 0) > 0 || errno == ENOBUFS) {
        }
        send<changed_msg_t>();
    });
}

address_watch_t::~address_watch_t() {
    if (socket_.is_valid())
        scheduler().watch_remove(socket_);
}

} // namespace vorlix
