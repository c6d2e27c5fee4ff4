/*
 * Writes IPv4, IPv6 and MAC addresses as text, reads IPv4 addresses from it and tells which
 * addresses are private. ip_address_t holds either kind in one array and rebuilds the ipv4_t or
 * ipv6_t from it to answer, so each rule stands in one place.
 */
#include "base/net/address.h"

#include <algorithm>

#include "base/containers/string_lists.h"
#include "base/text/format.h"
#include "base/text/parse.h"

namespace base {

string_t ipv4_t::to_string() const {
    const auto octets = bytes();
    return string_format("%u.%u.%u.%u", octets[0], octets[1], octets[2], octets[3]);
}

bool ipv4_t::is_private() const {
    return ipv4_subnet_t({10, 0, 0, 0}, 8).contains(*this) ||
           ipv4_subnet_t({172, 16, 0, 0}, 12).contains(*this) ||
           ipv4_subnet_t({192, 168, 0, 0}, 16).contains(*this) ||
           ipv4_subnet_t({169, 254, 0, 0}, 16).contains(*this);
}

bool ipv4_parse(char_view_t text, ipv4_t& out) {
    string_array_t parts;
    string_split(text, parts, '.', false);
    if (parts.count() != 4)
        return false;
    uint32_t value = 0;
    for (const string_t& part : parts) {
        uint32_t octet = 0;
        if (!string_parse_uint32(part, octet) || octet > 255)
            return false;
        value = value << 8 | octet;
    }
    out = ipv4_t(value);
    return true;
}

bool ipv4_parse_strict(char_view_t text, ipv4_t& out) {
    // "1..2.3.4" has four dots and fails here, though ipv4_parse would take it.
    return std::count(text.begin(), text.end(), '.') == 3 && text.find('#') == text.npos &&
           ipv4_parse(text, out);
}

string_t ipv6_t::to_string() const {
    string_t text;
    for (size_t i = 0; i < bytes.size(); i += 2)
        text.append_separated(string_format("%x", bytes[i] << 8 | bytes[i + 1]), ":");
    return text;
}

ip_address_t::ip_address_t(ipv4_t address) {
    const auto octets = address.bytes();
    // The other 12 bytes stay zero, which comparisons of the whole array rely on.
    std::copy(octets.begin(), octets.end(), bytes_.begin());
}

string_t ip_address_t::to_string() const {
    return is_ipv6_ ? ipv6_t{bytes_}.to_string()
                    : ipv4_t(bytes_[0], bytes_[1], bytes_[2], bytes_[3]).to_string();
}

bool ip_address_t::is_private() const {
    return is_ipv6_ ? ipv6_t{bytes_}.is_unique_local()
                    : ipv4_t(bytes_[0], bytes_[1], bytes_[2], bytes_[3]).is_private();
}

string_t ipv4_subnet_t::to_string() const {
    return string_format("%S/%u", network_.to_string(), prefix_);
}

string_t mac_address_t::to_string() const {
    string_t text;
    for (const uint8_t byte : bytes)
        text.append_separated(string_format("%02x", byte), ":");
    return text;
}

} // namespace base
