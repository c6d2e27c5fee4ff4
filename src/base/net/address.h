#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/text/string.h"

namespace base {

// An IPv4 address or netmask. The first octet is the top byte of the value, so addresses count as numbers do.
class ipv4_t {
public:
    constexpr ipv4_t() = default;
    constexpr explicit ipv4_t(uint32_t value) : value_(value) {}
    constexpr ipv4_t(uint8_t a, uint8_t b, uint8_t c, uint8_t d)
        : value_(uint32_t{a} << 24 | uint32_t{b} << 16 | uint32_t{c} << 8 | d) {}

    constexpr uint32_t value() const { return value_; }
    constexpr std::array<uint8_t, 4> bytes() const { // as a socket address has them
        return {static_cast<uint8_t>(value_ >> 24),
                static_cast<uint8_t>(value_ >> 16),
                static_cast<uint8_t>(value_ >> 8),
                static_cast<uint8_t>(value_)};
    }
    string_t to_string() const; // "192.168.0.1"

    constexpr bool is_zero() const { return value_ == 0; }
    bool is_private() const; // 10/8, 172.16/12, 192.168/16 and the self-assigned 169.254/16

    constexpr ipv4_t broadcast(ipv4_t netmask) const { return ipv4_t(value_ | ~netmask.value_); }
    // Neither the address of its subnet nor the broadcast address there.
    constexpr bool is_host_address(ipv4_t netmask) const {
        const uint32_t network = value_ & netmask.value_;
        return value_ >= (network | 1) && value_ <= (network | (~netmask.value_ - 1));
    }

    friend constexpr auto operator<=>(ipv4_t, ipv4_t) = default;

private:
    uint32_t value_ = 0;
};

// For what a user types: a number may be hexadecimal with "#" in front, and there may be too many dots. Both
// leave the output as it was where they return false.
bool ipv4_parse(char_view_t text, ipv4_t& out);
bool ipv4_parse_strict(char_view_t text, ipv4_t& out); // only four decimal numbers and three dots

struct ipv6_t {
    std::array<uint8_t, 16> bytes{}; // in network order

    string_t to_string() const; // eight groups, none left out: "2001:db8:0:0:0:0:0:1"
    bool is_unspecified() const { return *this == ipv6_t(); }
    bool is_unique_local() const { return (bytes[0] & 0xFE) == 0xFC; } // fc00::/7

    friend bool operator==(const ipv6_t&, const ipv6_t&) = default;
};

// Either of the two, as the bytes of a socket address.
class ip_address_t {
public:
    ip_address_t(ipv4_t address = {});
    ip_address_t(const ipv6_t& address) : is_ipv6_(true), bytes_(address.bytes) {}

    bool is_ipv6() const { return is_ipv6_; }
    std::span<const uint8_t> bytes() const { return {bytes_.data(), is_ipv6_ ? 16u : 4u}; }
    string_t to_string() const;
    bool is_zero() const { return bytes_ == decltype(bytes_)(); }
    bool is_private() const; // an IPv6 address when it is unique-local

    friend bool operator==(const ip_address_t&, const ip_address_t&) = default;

private:
    bool is_ipv6_ = false;
    std::array<uint8_t, 16> bytes_{}; // zeros behind an IPv4 address
};

// An address with its host bits cleared, and the number of bits that all its hosts share.
class ipv4_subnet_t {
public:
    constexpr ipv4_subnet_t(ipv4_t address, uint8_t prefix)
        : network_(address.value() & mask(prefix)), prefix_(prefix) {}

    constexpr ipv4_t network() const { return network_; }
    constexpr uint8_t prefix() const { return prefix_; }
    constexpr bool contains(ipv4_t address) const {
        return (address.value() & mask(prefix_)) == network_.value();
    }
    string_t to_string() const; // "192.168.1.0/24"

private:
    static constexpr uint32_t mask(uint8_t prefix) {
        return prefix == 0 ? 0 : prefix < 32 ? UINT32_MAX << (32 - prefix) : UINT32_MAX;
    }

    ipv4_t network_;
    uint8_t prefix_;
};

struct mac_address_t {
    std::array<uint8_t, 6> bytes{};

    string_t to_string() const; // "00:1a:2b:3c:4d:5e"
    bool is_zero() const { return *this == mac_address_t(); }
    void write(byte_writer_t& writer) const { writer.write_bytes(bytes); }
    void read(byte_reader_t& reader) { reader.read_bytes(bytes); }

    friend bool operator==(const mac_address_t&, const mac_address_t&) = default;
};

} // namespace base
