#include "net/network_tables.h"

#include <netinet/in.h>

#include <algorithm>
#include <charconv>
#include <string>

#include "base/containers/string_lists.h"
#include "base/crypto/digest.h"
#include "base/errors/log.h"
#include "base/files/file.h"
#include "base/text/tokenizer.h"

namespace vorlix {

namespace {

const log_source_t log_source("network_tables");

constexpr uint32_t route_is_up = 1;
constexpr uint32_t route_has_gateway = 2;
constexpr uint32_t neighbour_is_complete = 2;

string_t read_table(const char* path) {
    file_t file(path, file_access_t::read);
    std::string text;
    std::array<uint8_t, 4096> piece; // the kernel doesn't tell a table's size
    while (const size_t count = file.is_open() ? file.read_exact(piece) : 0)
        text.append(text_of({piece.data(), count}));
    return text;
}

// Every line but the header, in columns.
std::vector<string_array_t> table_lines(char_view_t table) {
    std::vector<string_array_t> lines;
    for (tokenizer_t line(table, "\n", true); line.has_token(); line.next()) {
        string_array_t& columns = lines.emplace_back();
        for (tokenizer_t column(line.token(), " \t", true); column.has_token(); column.next())
            columns.push(column.token());
    }
    if (!lines.empty())
        lines.erase(lines.begin());
    return lines;
}

bool parse_hex(char_view_t text, uint32_t& out) {
    uint64_t value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value, 16);
    out = static_cast<uint32_t>(value);
    return error == std::errc() && end == text.data() + text.size();
}

bool parse_hardware_address(char_view_t text, mac_address_t& out) {
    string_array_t parts;
    string_split(text, parts, ':', false);
    mac_address_t address;
    if (parts.count() != address.bytes.size())
        return false;
    for (uint32_t i = 0; i < parts.count(); ++i) {
        uint32_t byte = 0;
        if (!parse_hex(parts.at(i), byte) || byte > UINT8_MAX)
            return false;
        address.bytes[i] = static_cast<uint8_t>(byte);
    }
    out = address;
    return true;
}

} // namespace

std::vector<ipv4_t> route_table_gateways(char_view_t table) {
    std::vector<ipv4_t> gateways;
    for (const string_array_t& columns : table_lines(table)) {
        uint32_t gateway = 0, flags = 0;
        if (columns.count() >= 4 && parse_hex(columns.at(2), gateway) && parse_hex(columns.at(3), flags) &&
            gateway != 0 && flags & route_is_up && flags & route_has_gateway)
            gateways.emplace_back(ntohl(gateway));
    }
    return gateways;
}

std::vector<network_t> route_table_networks() {
    std::vector<network_t> networks;
    for (const string_array_t& columns : table_lines(read_table("/proc/thread-self/net/route"))) {
        uint32_t address = 0, flags = 0, netmask = 0;
        if (columns.count() >= 8 && parse_hex(columns.at(1), address) && parse_hex(columns.at(3), flags) &&
            parse_hex(columns.at(7), netmask) && flags & route_is_up)
            networks.push_back({ipv4_t(ntohl(address)), ipv4_t(ntohl(netmask))});
    }
    return networks;
}

bool arp_table_find(char_view_t table, ipv4_t address, mac_address_t& out) {
    const string_t text = address.to_string();
    return std::ranges::any_of(table_lines(table), [&](const string_array_t& columns) {
        uint32_t flags = 0;
        return columns.count() >= 4 && columns.at(0) == text &&
               parse_hex(view_from(columns.at(2).view(), columns.at(2).starts_with("0x") ? 2 : 0), flags) &&
               flags & neighbour_is_complete && parse_hardware_address(columns.at(3), out);
    });
}

void route_table_scan(array_t<network_record_t>& out) {
    for (const ipv4_t gateway : route_table_gateways(read_table("/proc/net/route")))
        arp_table_lookup(out, gateway);
}

void arp_table_lookup(array_t<network_record_t>& out, ipv4_t gateway) {
    mac_address_t hardware;
    if (gateway.is_zero() || !arp_table_find(read_table("/proc/net/arp"), gateway, hardware))
        return;
    log_write_l7(log_source, "the gateway's hardware address is %S", hardware.to_string());

    hash_t digest(hash_algorithm_t::sha1);
    digest.update(gateway.bytes());
    digest.update(hardware.bytes);
    network_record_t& record = out.push({digest.final()});
    std::copy_n(hardware.bytes.begin(), record.gateway_maker.size(), record.gateway_maker.begin());
    network_identity_collect(out, record.digest, gateway, hardware);
}

} // namespace vorlix
