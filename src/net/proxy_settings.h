#pragma once

#include "base/bytes/protected_blob.h"
#include "base/containers/array.h"
#include "config/store.h"
#include "net/proxy_address.h"
#include "net/proxy_search.h"

namespace vorlix {

// The settings under "kl.vorlix.proxy.", and the proxy that they lead to.
struct proxy_settings_t {
    proxy_address_t configured;
    bool search = false;    // without a configured one, take what the search has found
    bool mandatory = false; // never connect without a proxy
    string_t user;          // empty, and no password, where there is no login
    protected_blob_t password;

    void load(const config_store_t& store);

    // Each may be no proxy.
    proxy_address_t http_proxy(const proxy_search_t& found) const;
    proxy_address_t socks_proxy(const proxy_search_t& found) const;

    array_t<proxy_address_t> in_play(const proxy_search_t& found) const; // to show them to the user

    friend bool operator==(const proxy_settings_t& a, const proxy_settings_t& b);
};

} // namespace vorlix
