#include "net/proxy_search.h"

#include <cstdlib>
#include <mutex>

#include "base/text/parse.h"

namespace vorlix {

bool proxy_search_t::is_found() const {
    const std::lock_guard guard(mutex_);
    return is_found_;
}

proxy_address_t proxy_search_t::http() const {
    const std::lock_guard guard(mutex_);
    return http_;
}

proxy_address_t proxy_search_t::socks() const {
    const std::lock_guard guard(mutex_);
    return socks_;
}

bool proxy_search_t::set_result(const proxy_address_t& http, const proxy_address_t& socks) {
    const std::lock_guard guard(mutex_);
    is_found_ = true;
    if (http == http_ && socks == socks_) {
        log_write_l7(log_, "Found the same proxies again.");
        return false;
    }
    log_write_l6(log_, "Found the proxies %S and %S.", http.to_string(), socks.to_string());
    http_ = http;
    socks_ = socks;
    return true;
}

bool proxy_search_t::from_environment() {
    proxy_address_t proxy;
    if (!http_proxy_parse(string_t(std::getenv("http_proxy")),
                          proxy)) { // never logged: it may hold a password
        log_write_l5(log_, "The environment names no proxy.");
        return false;
    }
    const std::lock_guard guard(mutex_);
    is_found_ = true;
    http_ = proxy;
    return true;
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
    out = {.kind = "http", .host = host, .port = port ? port : uint16_t{8080}, .source = {}};
    return true;
}

} // namespace vorlix
