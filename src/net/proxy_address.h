#pragma once

#include <cstdint>

#include "base/bytes/record_io.h"
#include "base/names.h"
#include "base/text/string.h"

namespace vorlix {

// One proxy, as settings and searches name it. Without a host or a port it stands for no proxy.
struct proxy_address_t {
    string_t kind; // "https" or, from the environment, "http" for an HTTP proxy; "socks" for a SOCKS proxy
    string_t host;
    uint16_t port = 0;
    string_t source; // where it is from, "config" for the settings; may be empty

    bool is_valid() const { return !host.is_empty() && port != 0; }
    string_t to_string() const; // "proxy.lan:8080 (https) [config]", or "[none]"

    void fields(record_io_t& io) { io.string(kind, host).u16(port).string(source); }

    friend bool operator==(const proxy_address_t& a, const proxy_address_t& b); // no proxy equals no proxy
};

} // namespace vorlix
