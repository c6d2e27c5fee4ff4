#include "net/proxy_settings.h"

#include <algorithm>
#include <cstdlib>

#include "base/text/parse.h"
#include "config/setting.h"

namespace vorlix {

namespace {

enum mode_t : uint32_t { no_proxy, automatic, manual };
enum type_t : uint32_t { http, socks };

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
        proxy = {};
        mandatory = mode == manual && store.is_on("kl.vorlix.proxy.mandatory");
    }
    if (mode == automatic)
        http_proxy_parse(string_t(std::getenv("http_proxy")), proxy);
    if (mode == manual && type <= socks) {
        proxy_address_t named{type == socks, store.read_text("kl.vorlix.proxy.addr")};
        string_parse_uint16(store.read_text("kl.vorlix.proxy.port"), named.port);
        if (!named.host.is_empty() && named.port != 0)
            proxy = named;
    }

    const bool has_login = store.is_on("kl.vorlix.proxy.auth");
    user = has_login ? store.read_text("kl.vorlix.proxy.user") : string_t();
    password = has_login ? load_password(store) : protected_blob_t();
}

bool operator==(const proxy_settings_t& a, const proxy_settings_t& b) {
    return a.proxy == b.proxy && a.mandatory == b.mandatory && a.user == b.user &&
           std::ranges::equal(a.password.bytes(), b.password.bytes());
}

bool http_proxy_parse(char_view_t text, proxy_address_t& out) {
    constexpr char_view_t scheme = "http://";
    if (!text.starts_with(scheme))
        return false;
    text.remove_prefix(scheme.size());
    text = text.substr(0, text.find('/'));

    const size_t login_end = text.rfind('@');
    if (login_end == text.npos || text.find(':') > login_end)
        return false;
    const char_view_t server = text.substr(login_end + 1);
    const size_t colon = server.find(':');
    const char_view_t host = server.substr(0, colon);
    if (host.empty())
        return false;

    uint16_t port = 0;
    if (colon != server.npos)
        string_parse_uint16(server.substr(colon + 1), port);
    out = {.is_socks = false, .host = host, .port = port ? port : uint16_t{8080}};
    return true;
}

} // namespace vorlix
