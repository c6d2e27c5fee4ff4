#include "net/proxy_settings.h"

#include <algorithm>
#include <cstdlib>

#include "base/text/ascii.h"
#include "base/text/format.h"
#include "base/text/parse.h"
#include "base/text/percent.h"
#include "config/setting.h"

namespace vorlix {

namespace {

enum mode_t : uint32_t { no_proxy, automatic, manual };
enum type_t : uint32_t { http_type, socks_type };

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
    const uint32_t mode = store.read_uint32("kl.vorlix.proxy.mode").value_or(0);
    const uint32_t type = store.read_uint32("kl.vorlix.proxy.type").value_or(0);

    if (mode <= manual) { // else they stay as they are
        http = socks = {};
        mandatory = mode == manual && store.is_on("kl.vorlix.proxy.mandatory");
    }
    user = {};
    password = {};
    if (mode == automatic) {
        http = proxy_url_t(store.read_text("kl.vorlix.proxy.found_http")).address;
        socks = proxy_url_t(store.read_text("kl.vorlix.proxy.found_socks")).address;
        if (proxy_url_t own(string_t(std::getenv("http_proxy")));
            own.scheme == "http" && !own.address.host.is_empty()) {
            http = own.address;
            user = own.user;
            password = own.password;
        }
    }
    if (mode == manual && type <= socks_type) {
        proxy_address_t named{.host = store.read_text("kl.vorlix.proxy.addr")};
        string_parse_uint16(store.read_text("kl.vorlix.proxy.port"), named.port);
        if (!named.host.is_empty() && named.port != 0)
            (type == socks_type ? socks : http) = named;
    }
    if (store.is_on("kl.vorlix.proxy.auth")) {
        user = store.read_text("kl.vorlix.proxy.user");
        password = load_password(store);
    }
}

bool operator==(const proxy_settings_t& a, const proxy_settings_t& b) {
    return a.http == b.http && a.socks == b.socks && a.mandatory == b.mandatory && a.user == b.user &&
           std::ranges::equal(a.password.bytes(), b.password.bytes());
}

string_t proxy_address_t::to_string() const {
    if (host.is_empty())
        return {};
    const bool is_ipv6 = host.find(":") != string_t::not_found;
    return is_ipv6 ? string_format("[%S]:%u", host, port) : string_format("%S:%u", host, port);
}

proxy_url_t::proxy_url_t(char_view_t text) {
    constexpr char_view_t separator = "://";
    if (const size_t end = text.find(separator); end != text.npos) {
        scheme = ascii_to_lower(text.substr(0, end));
        text.remove_prefix(end + separator.size());
    }
    text = text.substr(0, text.find('/'));
    if (const size_t end = text.rfind('@'); end != text.npos) {
        const char_view_t login = text.substr(0, end);
        const size_t colon = login.find(':');
        user = percent_decode(login.substr(0, colon));
        if (colon != login.npos) {
            string_t plain = percent_decode(login.substr(colon + 1));
            password = protected_blob_t(bytes_of(plain));
            plain.wipe();
        }
        text.remove_prefix(end + 1);
    }
    const bool is_ipv6 = text.starts_with('[');
    const size_t end = text.find(is_ipv6 ? ']' : ':');
    address.host = text.substr(is_ipv6, end - is_ipv6);
    if (address.host.is_empty())
        return;
    const size_t colon = text.find(':', is_ipv6 ? end : 0);
    if (colon != text.npos)
        string_parse_uint16(text.substr(colon + 1), address.port);
    if (address.port == 0)
        address.port = scheme.view().starts_with("socks") ? 1080 : 8080;
}

} // namespace vorlix
