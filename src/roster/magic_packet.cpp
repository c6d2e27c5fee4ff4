#include "roster/magic_packet.h"

#include <algorithm>

#include "base/net/host.h"

namespace app {

void wol_wake(std::span<const mac_address_t> sleepers) {
    array_t<network_interface_t> interfaces;
    if (sleepers.empty() || !network_interfaces_enumerate(interfaces))
        return;
    vorlix::udp_socket_t socket;
    socket.set_broadcast(true);
    for (const mac_address_t& sleeper : sleepers) {
        for (const network_interface_t& interface : interfaces)
            wol_send_magic_packet(socket, interface.address.broadcast(interface.netmask), sleeper);
    }
}

void wol_send_magic_packet(vorlix::udp_socket_t& socket, ipv4_t destination, const mac_address_t& sleeper) {
    constexpr uint16_t discard_port = 9;
    constexpr size_t copies = 16;
    constexpr size_t mac_size = sizeof(sleeper.bytes);
    std::array<uint8_t, (1 + copies) * mac_size> packet;
    std::fill_n(packet.begin(), mac_size, uint8_t{0xFF});
    for (size_t i = 1; i <= copies; ++i)
        std::ranges::copy(sleeper.bytes, packet.begin() + i * mac_size);
    socket.send_to({destination, discard_port}, packet);
}

} // namespace app
