#pragma once

#include <cstdint>

#include "base/bytes/protected_blob.h"
#include "base/names.h"
#include "config/store.h"

namespace vorlix {

struct proxy_address_t {
    bool is_socks = false; // else it is an HTTP proxy
    string_t host;         // empty for no proxy
    uint16_t port = 0;

    friend bool operator==(const proxy_address_t&, const proxy_address_t&) = default;
};

// The settings under "kl.vorlix.proxy.", and the proxy that they lead to: one that they name, or that of the
// environment.
struct proxy_settings_t {
    proxy_address_t proxy;
    bool mandatory = false; // never connect without a proxy
    string_t user;          // empty, and no password, where there is no login
    protected_blob_t password;

    void load(const config_store_t& store);

    friend bool operator==(const proxy_settings_t& a, const proxy_settings_t& b);
};

// Reads "http://user:password@host:port", as the variable "http_proxy" has it. Without a port that makes
// sense it is 8080; without a host, or a login, the result is false and the output as it was.
bool http_proxy_parse(char_view_t text, proxy_address_t& out);

} // namespace vorlix
