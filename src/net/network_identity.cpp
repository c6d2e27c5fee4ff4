#include "net/network_identity.h"

#include <netinet/in.h>
#include <resolv.h>

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>

#include "base/bytes/encodings.h"
#include "base/crypto/digest.h"
#include "base/errors/log.h"
#include "base/net/host.h"

namespace vorlix {

namespace {

const log_source_t log_source("network_identity");

constexpr uint64_t minutes_of_a_week = uint64_t{7} * 24 * 60;

ipv4_t first_name_server() { // zero where there is none
    struct __res_state state = {};
    if (res_ninit(&state) != 0) {
        log_write_l4(log_source, "the system doesn't tell its name servers (%i)", errno);
        return {};
    }
    ipv4_t found;
    for (int i = 0; i < state.nscount && found.is_zero(); ++i) {
        if (state.nsaddr_list[i].sin_family == AF_INET) // the others' addresses stand elsewhere
            found = ipv4_t(ntohl(state.nsaddr_list[i].sin_addr.s_addr));
    }
    res_nclose(&state);
    return found;
}

} // namespace

void network_identity_collect(array_t<network_record_t>& out, const blob_t& item, ipv4_t gateway,
                              const mac_address_t& gateway_hardware) {
    const ipv4_t name_server = first_name_server();
    array_t<network_interface_t> interfaces;
    if (name_server.is_zero() || !network_interfaces_enumerate(interfaces))
        return;
    log_write_l7(log_source, "the name server is %S", name_server.to_string());

    for (const network_interface_t& interface : interfaces) {
        const auto prefix = static_cast<uint8_t>(32 - std::countr_zero(interface.netmask.value()));
        const ipv4_subnet_t subnet(interface.address, prefix);
        if (!subnet.contains(gateway))
            continue;
        log_write_l7(log_source, "the gateway is in %S", subnet.to_string());
        hash_t digest(hash_algorithm_t::sha1);
        digest.update(gateway.bytes());
        digest.update(gateway_hardware.bytes);
        digest.update(subnet.network().bytes());
        digest.update({&prefix, 1});
        digest.update(name_server.bytes());
        network_record_t& record = out.push({digest.final(), item});
        std::copy_n(
            gateway_hardware.bytes.begin(), record.gateway_maker.size(), record.gateway_maker.begin());
    }
}

string_t network_identity_text(const array_t<network_record_t>& records,
                               std::optional<std::chrono::system_clock::time_point> now) {
    hash_t digest(hash_algorithm_t::sha1);
    for (const network_record_t& record : records)
        digest.update(record.digest);
    if (now) {
        uint32_t offset = 0;
        if (!records.is_empty() && records.last().digest.size() >= sizeof(offset))
            std::memcpy(&offset, records.last().digest.data(), sizeof(offset));
        const auto minutes = std::chrono::floor<std::chrono::minutes>(now->time_since_epoch()).count();
        const uint64_t week =
            (static_cast<uint64_t>(minutes) + offset % minutes_of_a_week) / minutes_of_a_week;
        std::array<uint8_t, sizeof(week)> bytes;
        std::memcpy(bytes.data(), &week, sizeof(week));
        digest.update(bytes);
    }
    return blob_to_hex(digest.final());
}

} // namespace vorlix
