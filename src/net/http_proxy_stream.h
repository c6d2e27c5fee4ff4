#pragma once

#include "net/http_auth.h"
#include "net/layered_stream.h"

namespace vorlix {

// A tunnel through an HTTP proxy, over a stream that is connected to it.
//
//   const auto tunnel = make_ref<http_proxy_stream_t>();
//   tunnel->set_base(socket);
//   result_t result = tunnel->connect("relay.lan", 443, user, password, deadline);
class http_proxy_stream_t final : public layered_stream_t {
public:
    // Logs in when the proxy wants it: result_proxy_login_required without a user and a password, and
    // result_proxy_login_failed with wrong ones. Another refusal is its status, in the category http.
    result_t connect(const string_t& host, uint16_t port, const string_t& user,
                     const protected_blob_t& password, deadline_t deadline);

private:
    result_t open_tunnel(const string_t& host, uint16_t port, deadline_t deadline);
    result_t answer_challenge(const http_response_t& response, const string_t& target, string_t& login,
                              deadline_t deadline);

    http_auth_t auth_;
};

} // namespace vorlix
