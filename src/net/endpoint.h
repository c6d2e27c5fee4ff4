#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"
#include "base/names.h"
#include "base/net/address.h"
#include "base/text/string.h"

namespace vorlix {

inline constexpr uint16_t usual_port = 7070; // at which computers listen

enum class endpoint_kind_t : uint32_t { none, alias, id, ipv4, host };

// How users, settings and records name another computer:
//
//   name@group          an alias on the relay network
//   123456789           a numeric ID there
//   10.0.0.1:80:443     an IPv4 address, with up to eight ports
//   gateway.lan:443     a host name, likewise
class endpoint_t {
public:
    static constexpr size_t max_ports = 8;

    endpoint_t() = default;                // names nobody
    explicit endpoint_t(char_view_t text); // by endpoint_parse(); names nobody where that fails
    endpoint_t(endpoint_kind_t kind, char_view_t name) : kind_(kind), name_(name) {}
    endpoint_t(endpoint_kind_t kind, uint32_t value) : kind_(kind), value_(value) {}
    explicit endpoint_t(ipv4_t address) : endpoint_t(endpoint_kind_t::ipv4, address.value()) {}
    endpoint_t(ipv4_t address, uint16_t port) : endpoint_t(address) { add_port(port); }
    endpoint_t(ipv4_t address, std::span<const uint16_t> ports) : endpoint_t(address) {
        ports_.assign(ports.begin(), ports.end());
    }
    endpoint_t(char_view_t host, uint16_t port) : endpoint_t(endpoint_kind_t::host, host) { add_port(port); }

    endpoint_kind_t kind() const { return kind_; }
    bool is_set() const { return kind_ != endpoint_kind_t::none; }
    bool is_network() const { return kind_ == endpoint_kind_t::ipv4 || kind_ == endpoint_kind_t::host; }

    // Zero or empty where the endpoint is of another kind.
    string_t alias() const { return kind_ == endpoint_kind_t::alias ? name_ : string_t(); }
    uint32_t id() const { return kind_ == endpoint_kind_t::id ? value_ : 0; }
    ipv4_t ipv4() const { return kind_ == endpoint_kind_t::ipv4 ? ipv4_t(value_) : ipv4_t(); }
    string_t host_text() const; // the host name, or the IPv4 address as text

    std::span<const uint16_t> ports() const { return ports_; } // in the order in which they were added
    uint16_t first_port() const { return ports_.empty() ? 0 : ports_.front(); }
    bool has_port(uint16_t port) const;
    bool add_port(uint16_t port); // false when there is no room; a port that it has is not added again

    string_t to_string() const; // "invalid" when it names nobody

    // Equal ones name the same computer: IPv4 addresses whatever their ports, host names only with the same
    // ports in the same order. An endpoint that names nobody equals nothing, not even itself.
    friend bool operator==(const endpoint_t& a, const endpoint_t& b);
    bool covers(const endpoint_t& other) const;       // equal, or a host name with all ports of the other
    bool is_same_host(const endpoint_t& other) const; // by address or name alone

    void write(byte_writer_t& writer) const;
    void read(byte_reader_t& reader);

private:
    endpoint_kind_t kind_ = endpoint_kind_t::none;
    string_t name_;
    uint32_t value_ = 0; // the ID or the address
    std::vector<uint16_t> ports_;
};

// Blanks anywhere in the text don't count. Both leave the output as it was where they return false.
bool endpoint_parse(char_view_t text, endpoint_t& out);
bool endpoint_parse_host(char_view_t text, endpoint_t& out, bool several_ports); // only a host name

bool host_name_is_valid(char_view_t name);

} // namespace vorlix
