#pragma once

#include <cstdint>

#include "base/bytes/protected_blob.h"
#include "base/bytes/record_io.h"
#include "base/names.h"
#include "config/store.h"

namespace vorlix {

struct proxy_address_t {
    string_t host; // empty for no proxy
    uint16_t port = 0;

    string_t to_string() const; // "host:port", or ""

    void fields(record_io_t& io) { io.string(host).u16(port); }
    friend bool operator==(const proxy_address_t&, const proxy_address_t&) = default;
};

// "http://user:password@host:port", as environments and desktops name a proxy. It may be without its scheme,
// which is "http" then, its login and its port. Without a host that makes sense it has no address.
struct proxy_url_t {
    explicit proxy_url_t(char_view_t text);

    string_t scheme = "http";
    string_t user;
    protected_blob_t password;
    proxy_address_t address;
};

// The settings under "kl.vorlix.proxy.", and the proxies that they lead to: one that they name, or those of
// the environment and of the desktop.
struct proxy_settings_t {
    proxy_address_t http, socks;
    bool mandatory = false; // never connect without a proxy
    string_t user;          // empty, and no password, where there is no login
    protected_blob_t password;

    void load(const config_store_t& store);

    friend bool operator==(const proxy_settings_t& a, const proxy_settings_t& b);
};

} // namespace vorlix
