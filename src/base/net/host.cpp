/*
 * Asks the kernel for the addresses of this computer and picks the one by which others in the
 * local network can reach it. The enumeration turns the entries of getifaddrs into one record per
 * IPv4 address, and own_network_address ranks these records, with the route that the kernel would
 * choose as a tie-breaker. The check for IPv6 walks a list of its own. Nothing is kept between
 * calls, so each one sees the state of its moment.
 */
#include "base/net/host.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netpacket/packet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>

#include "base/errors/log.h"
#include "base/system/program.h"
#include "base/text/ascii.h"
#include "base/threads/waitable.h"

namespace base {

namespace {

const log_source_t log_source("base.host");

// The cast relies on an AF_INET address behind the pointer. The kernel stores it in network order,
// while ipv4_t takes host order.
ipv4_t address_of(const sockaddr* address) {
    return ipv4_t(ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr));
}

// The entry of an interface itself, beside those of its addresses. Tunnels and some modems have none.
const sockaddr_ll* find_hardware(const ifaddrs* entries, char_view_t name) {
    for (const ifaddrs* entry = entries; entry; entry = entry->ifa_next) {
        // ifa_addr may be null, so it is tested before its family. The returned pointer lies
        // inside the list and dies with it.
        if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_PACKET && entry->ifa_name == name)
            return reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
    }
    return nullptr;
}

} // namespace

bool network_interfaces_enumerate(array_t<network_interface_t>& out) {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) {
        log_write_l4(log_source, "getifaddrs failed (%i)", errno);
        return false;
    }
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> entries(first, freeifaddrs);

    // The swap at the end leaves the old contents of `out` here, to go away with this list, so the
    // caller needn't clear it first.
    array_t<network_interface_t> interfaces;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || entry->ifa_flags & IFF_LOOPBACK)
            continue;
        const char_view_t label = entry->ifa_name; // of the address, "eth0:1"
        // "eth0:1" becomes "eth0", the device's own name, under which find_hardware looks for its
        // entry. Without a colon the whole label is taken.
        const string_t name = label.substr(0, label.find(':'));
        const uint32_t index = if_nametoindex(name.c_str());
        if (index == 0 || name.starts_with(vpn_interface_name))
            continue; // it went away in this very moment, or is our own

        network_interface_t& found = interfaces.push({});
        found.index = static_cast<int32_t>(index);
        found.address = address_of(entry->ifa_addr);
        if (const sockaddr_ll* hardware = find_hardware(first, name))
            std::copy_n(hardware->sll_addr,
                        found.hardware_address.bytes.size(),
                        found.hardware_address.bytes.begin());
        if (entry->ifa_netmask)
            found.netmask = address_of(entry->ifa_netmask);
        found.name = entry->ifa_name;
        found.is_connected = (entry->ifa_flags & IFF_UP) && (entry->ifa_flags & IFF_RUNNING);
    }
    out.swap(interfaces);
    return true;
}

ipv4_t own_network_address() {
    // Nothing is sent: the kernel only chooses the way to an address that nobody has.
    sockaddr_in there{};
    there.sin_family = AF_INET;
    there.sin_port = htons(9);
    there.sin_addr.s_addr = htonl(ipv4_t(192, 0, 2, 1).value());
    const fd_handle_t socket(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    sockaddr_in here{};
    socklen_t size = sizeof(here);
    // Connecting a datagram socket looks up the route and sets the local address, which
    // getsockname then reads. Without a route it fails, and `chosen` stays zero.
    const bool has_way = connect(socket.fd(), reinterpret_cast<sockaddr*>(&there), sizeof(there)) == 0 &&
                         getsockname(socket.fd(), reinterpret_cast<sockaddr*>(&here), &size) == 0;
    const ipv4_t chosen = has_way ? ipv4_t(ntohl(here.sin_addr.s_addr)) : ipv4_t();

    // That may be an interface without a cable, or a VPN that takes all traffic, while others are in the
    // local network. And without a way out of that, there may still be an address in it.
    array_t<network_interface_t> interfaces;
    // The result can be ignored: after a failure the list is empty, and the zero address is
    // returned.
    network_interfaces_enumerate(interfaces);
    ipv4_t best;
    int most = 0;
    for (const network_interface_t& found : interfaces) {
        // A hardware address outweighs the route: a network card off the route has 3, a tunnel
        // that holds it 1 + 1 = 2. Among cards the route decides, 4 against 3.
        const int worth = (found.hardware_address.is_zero() ? 1 : 3) + (found.address == chosen);
        // The first of equals stays, and any connected interface beats the initial 0.
        if (found.is_connected && worth > most) {
            most = worth;
            best = found.address;
        }
    }
    return best;
}

bool has_ipv6_network() {
    constexpr uint32_t up = IFF_UP | IFF_RUNNING;
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        return false;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> entries(first, freeifaddrs);
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        // With IFF_LOOPBACK in the mask, one comparison demands both flags of `up` and the absence
        // of the loopback.
        const bool is_there = entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET6 &&
                              (entry->ifa_flags & (up | IFF_LOOPBACK)) == up;
        // A link-local address needs no router or network behind it, so it proves nothing.
        if (is_there &&
            !IN6_IS_ADDR_LINKLOCAL(&reinterpret_cast<const sockaddr_in6*>(entry->ifa_addr)->sin6_addr))
            return true;
    }
    return false;
}

string_t host_name_short() {
    std::array<char, 256> name{};
    // One byte is kept back: a name that is cut may come without its terminator, and the zeroed
    // array then supplies it.
    gethostname(name.data(), name.size() - 1);
    const char_view_t whole = name.data();
    return whole.substr(0, whole.find('.'));
}

string_t host_identity() {
    string_t name = host_name_short();
    const auto is_plain = [](char c) { return is_ascii_alnum(c) || c == '-' || c == '_'; };
    if (!std::all_of(name.begin(), name.end(), is_plain))
        name.clear();
    return ascii_to_lower(name + "@" + product_config_prefix());
}

} // namespace base
