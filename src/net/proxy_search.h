#pragma once

#include "base/errors/log.h"
#include "base/threads/locks.h"
#include "net/proxy_address.h"

namespace vorlix {

// The proxies that nobody had to configure: from the environment of this process, or found by the application
// in the settings of the desktop. Any thread may use it.
class proxy_search_t {
public:
    bool is_found() const; // from the first result on
    proxy_address_t http() const;
    proxy_address_t socks() const;

    // What the application has found. True where that is new: then connections are worth another try.
    bool set_result(const proxy_address_t& http, const proxy_address_t& socks);

    // Takes the HTTP proxy of the variable "http_proxy". False where that names none; then everything stays.
    bool from_environment();

private:
    log_source_t log_{"proxy_search"};
    mutable mutex_t mutex_; // guards the rest
    bool is_found_ = false;
    proxy_address_t http_;
    proxy_address_t socks_;
};

// Reads "http://user:password@host:port". Without a port that makes sense it is 8080; without a host, or a
// login, the result is false and the output as it was.
bool http_proxy_parse(char_view_t text, proxy_address_t& out);

} // namespace vorlix
