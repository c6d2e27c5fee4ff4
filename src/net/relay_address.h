#pragma once

#include <cstdint>

#include "base/bytes/record_io.h"
#include "base/containers/array.h"
#include "net/endpoint.h"

namespace vorlix {

// Where the servers of the relay network are, as settings and records tell it:
//
//   groupA#10.0.0.1:443$n,relay:80;10.0.0.2      two groups, the second without a name
//
// Reading a text is strict, or leaves out what is wrong and fails only when nothing is left. An address
// without ports gets the usual ones.

struct relay_address_t {
    static constexpr uint32_t flag_n = 1; // "$n" in the text

    uint32_t flags = 0;
    endpoint_t endpoint; // an IPv4 address or a host name; read from a record, always the latter

    string_t to_string() const;
    void fields(record_io_t& io);
};

struct relay_address_group_t {
    string_t name;
    array_t<relay_address_t> addresses;

    string_t to_string() const;
    void fields(record_io_t& io) { io.string_sized(name, 8).list_sized(addresses, 8); }
};

struct relay_address_list_t {
    array_t<relay_address_group_t> groups;

    string_t to_string() const;
    void fields(record_io_t& io) { io.list_sized(groups, 8); }
};

bool relay_address_parse(char_view_t text, relay_address_t& out, bool strict);
bool relay_address_group_parse(char_view_t text, relay_address_group_t& out, bool strict);
bool relay_address_list_parse(char_view_t text, relay_address_list_t& out, bool strict);

} // namespace vorlix
