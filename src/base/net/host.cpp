#include "base/net/host.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <netpacket/packet.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <memory>

#include "base/errors/log.h"
#include "base/system/program.h"
#include "base/text/ascii.h"

namespace base {

namespace {

const log_source_t log_source("base.host");

ipv4_t address_of(const sockaddr* address) {
    return ipv4_t(ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr));
}

// The entry of an interface itself, beside those of its addresses. Tunnels and some modems have none.
const sockaddr_ll* find_hardware(const ifaddrs* entries, char_view_t name) {
    for (const ifaddrs* entry = entries; entry; entry = entry->ifa_next) {
        if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_PACKET && entry->ifa_name == name)
            return reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
    }
    return nullptr;
}

} // namespace

bool network_interfaces_enumerate(list_t<network_interface_t>& out) {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) {
        log_write_l4(log_source, "getifaddrs failed (%i)", errno);
        return false;
    }
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> entries(first, freeifaddrs);

    list_t<network_interface_t> interfaces;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET || entry->ifa_flags & IFF_LOOPBACK)
            continue;
        const char_view_t label = entry->ifa_name; // of the address, "eth0:1"
        const string_t name = label.substr(0, label.find(':'));
        const uint32_t index = if_nametoindex(name.c_str());
        if (index == 0 || name.starts_with(vpn_interface_name))
            continue; // it went away in this very moment, or is our own

        network_interface_t& found = interfaces.append({});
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

string_t host_name_short() {
    std::array<char, 256> name{};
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
