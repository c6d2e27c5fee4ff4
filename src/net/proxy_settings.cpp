#include "net/proxy_settings.h"

#include <algorithm>
#include <iterator>

#include "base/text/parse.h"
#include "config/setting.h"

namespace vorlix {

namespace {

enum mode_t : uint32_t { no_proxy, automatic, manual };
enum type_t : uint32_t { http, socks };
constexpr const char* kinds[] = {"https", "socks"}; // by type

protected_blob_t load_password(const config_store_t& store) {
    if (auto plain = store.read("kl.vorlix.proxy.pass_plain"); plain && !plain->text.is_empty()) {
        const string_t& text = plain->text;
        protected_blob_t password(bytes_of({text.c_str(), text.length() + size_t{1}})); // with its NUL
        plain->text.wipe();
        return password;
    }
    blob_t bytes = config_read_blob(store, "kl.vorlix.proxy.pass");
    protected_blob_t password = bytes.is_empty() ? protected_blob_t() : protected_blob_t(bytes);
    bytes.wipe();
    return password;
}

} // namespace

void proxy_settings_t::load(const config_store_t& store) {
    const auto text = [&](const char* key) {
        const auto found = store.read(key);
        return found ? found->text : string_t();
    };
    uint32_t mode = 0;
    uint32_t type = 0;
    string_parse_uint32(text("kl.vorlix.proxy.mode"), mode);
    string_parse_uint32(text("kl.vorlix.proxy.type"), type);

    if (mode <= manual) { // else they stay as they are
        configured = {};
        search = mode == automatic;
        mandatory = mode == manual && store.read_bool("kl.vorlix.proxy.mandatory").value_or(false);
    }
    if (mode == manual) {
        configured.kind = type < std::size(kinds) ? kinds[type] : "";
        configured.host = text("kl.vorlix.proxy.addr");
        string_parse_uint16(text("kl.vorlix.proxy.port"), configured.port);
        configured.source = "config";
    }

    const bool has_login = store.read_bool("kl.vorlix.proxy.auth").value_or(false);
    user = has_login ? text("kl.vorlix.proxy.user") : string_t();
    password = has_login ? load_password(store) : protected_blob_t();
}

proxy_address_t proxy_settings_t::http_proxy(const proxy_search_t& found) const {
    if (configured.is_valid() && configured.kind == kinds[http])
        return configured;
    return search ? found.http() : proxy_address_t();
}

proxy_address_t proxy_settings_t::socks_proxy(const proxy_search_t& found) const {
    if (configured.is_valid() && configured.kind == kinds[socks])
        return configured;
    return search ? found.socks() : proxy_address_t();
}

array_t<proxy_address_t> proxy_settings_t::in_play(const proxy_search_t& found) const {
    if (configured.is_valid())
        return {configured};
    array_t<proxy_address_t> proxies;
    for (const proxy_address_t& proxy : {found.http(), found.socks()}) {
        if (proxy.is_valid())
            proxies.push(proxy);
    }
    return proxies;
}

bool operator==(const proxy_settings_t& a, const proxy_settings_t& b) {
    return a.configured == b.configured && a.search == b.search && a.mandatory == b.mandatory &&
           a.user == b.user && std::ranges::equal(a.password.bytes(), b.password.bytes());
}

} // namespace vorlix
