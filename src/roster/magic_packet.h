#pragma once

#include <span>

#include "net/udp_socket.h"

namespace app {

// Wakes computers of the local networks by their hardware addresses. Whether they hear it, nobody tells.
void wol_wake(std::span<const mac_address_t> sleepers);

void wol_send_magic_packet(vorlix::udp_socket_t& socket, ipv4_t destination, const mac_address_t& sleeper);

} // namespace app
