#pragma once

#include <cstdint>
#include <vector>

#include "base/names.h"
#include "base/text/string.h"

namespace vorlix {

// A way to a relay, as "kl.vorlix.conn_methods" lists them: "direct:443", "connect:80" through an HTTP proxy,
// "socks:443!" through a SOCKS proxy, to that port even of a relay that doesn't offer it.
struct connection_method_t {
    enum class kind_t : uint8_t { direct, http_proxy, socks_proxy };

    kind_t kind = kind_t::direct;
    uint16_t port = 0;
    bool is_forced = false;

    string_t name() const; // "direct_443", "connect_proxy_80", "socks_proxy_443"
    bool is_proxy() const { return kind != kind_t::direct; }
    friend bool operator==(const connection_method_t&, const connection_method_t&) = default;
};

// In the order of the text. What is no method is logged and left out.
std::vector<connection_method_t> connection_methods_parse(char_view_t text);

} // namespace vorlix
