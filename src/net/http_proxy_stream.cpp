#include "net/http_proxy_stream.h"

#include <algorithm>

#include "base/system/version.h"
#include "base/text/format.h"
#include "base/text/secret_text.h"
#include "net/http_io.h"

namespace vorlix {

namespace {

constexpr uint32_t max_requests = 10;
constexpr uint32_t max_head = 8192;
constexpr uint32_t max_body = 1 << 20;
constexpr uint32_t reconnect_ms = 15000;

} // namespace

result_t http_proxy_stream_t::connect(const string_t& host, uint16_t port, const string_t& user,
                                      const protected_blob_t& password, deadline_t deadline) {
    if (host.view().find_first_of("\r\n ") != char_view_t::npos) // it would end the request's line
        return result_invalid_argument;
    auth_.set_credentials(user, password);
    return negotiate([&] { return open_tunnel(host, port, deadline); });
}

result_t http_proxy_stream_t::open_tunnel(const string_t& host, uint16_t port, deadline_t deadline) {
    const string_t target = string_format("%S:%u", host, port);
    const string_t head = string_format("CONNECT %S HTTP/1.1\r\nHost: %S\r\nUser-Agent: Kelvane/%S\r\n",
                                        target,
                                        host,
                                        program_version().to_string());
    secret_text_t login;
    for (uint32_t count = 0; count < max_requests; ++count) {
        secret_text_t request;
        request.reserve(head.length() + login.length() + 2);
        request += head;
        request += login;
        request += "\r\n";

        http_response_t response;
        result_t result = stream_write_all(lower(), bytes_of(request), deadline);
        if (result.is_success())
            result = http_read_response(lower(), response, max_head, deadline);
        if (!result.is_success()) {
            log_write_l4(log_, "The proxy gives no answer: %S", result.to_string());
            return result;
        }
        log_write_l6(log_, "The proxy answers: %u %S", response.status, response.reason);
        if (response.status == 200)
            return result_success;
        if (response.status == 401 &&
            !login.is_empty()) // as from tinyproxy, which only asks once for a login
            return result_proxy_login_failed;
        if (response.status != 407) {
            log_write_l4(log_, "The proxy refuses the tunnel.");
            return {result_category_t::http, response.status};
        }

        result = answer_challenge(response, target, login, deadline);
        if (!result.is_success()) {
            log_write_l4(log_, "There is no way to log in to the proxy: %S", result.to_string());
            return result;
        }
    }
    return result_proxy_login_failed;
}

// Leaves the connection ready for the next request, and that request's header line.
result_t http_proxy_stream_t::answer_challenge(const http_response_t& response, const string_t& target,
                                               string_t& login, deadline_t deadline) {
    result_t result = auth_.choose(response);
    if (result.is_success())
        result = auth_.header("Proxy-Authorization", "CONNECT", target, {}, login);
    if (result == result_login_required)
        return result_proxy_login_required;
    if (result == result_login_failed)
        return result_proxy_login_failed;
    if (!result.is_success())
        return result;

    if (response.headers.connection_close()) {
        log_write_l7(log_, "The proxy hangs up after its refusal.");
        return lower().reconnect(std::min(deadline, deadline_t(reconnect_ms)));
    }
    byte_fifo_t body;
    return http_read_body(lower(), response, body, max_body, deadline).is_success()
               ? result_success
               : result_proxy_login_failed;
}

} // namespace vorlix
