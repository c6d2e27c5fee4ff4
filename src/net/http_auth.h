#pragma once

#include <cstdint>
#include <span>

#include "base/bytes/protected_blob.h"
#include "base/errors/log.h"
#include "base/errors/result.h"
#include "base/names.h"
#include "base/net/http_response.h"
#include "base/text/string.h"

namespace vorlix {

// A challenge for Digest access authentication (RFC 2617), and what its answers are made with.
struct http_digest_t {
    string_t realm;
    string_t nonce;
    string_t opaque;
    string_t qop;                  // the quality of protection: "auth", "auth-int" or empty
    const char* algorithm = "MD5"; // or "MD5-sess"
    string_t client_nonce;
    uint32_t nonce_count = 0; // the requests with this nonce, the current one included

    string_t response(char_view_t user, char_view_t password, char_view_t method, char_view_t uri,
                      std::span<const uint8_t> body) const;
};

// Logs in to a proxy that answers a request with status 407:
//
//   result_t result = auth.choose(response);
//   if (result.is_success())
//       result = auth.header("Proxy-Authorization", "CONNECT", "host:443", {}, line);
//   if (result.is_success())
//       repeat_request_with(line);
//
// It offers a login by Basic, or else by Digest access authentication, and each of them only once.
class http_auth_t {
public:
    void set_credentials(string_t user, protected_blob_t password);

    // Takes one of the schemes that the proxy offers. result_login_failed: it has refused the login.
    result_t choose(const http_response_t& response);

    // A whole header line with its "\r\n". It may tell the password: whoever gets it wipes it.
    // result_login_required: there is no user name, or no password.
    result_t header(char_view_t name, char_view_t method, char_view_t uri, std::span<const uint8_t> body,
                    string_t& line);

private:
    enum class scheme_t { none, basic, digest };

    result_t take_digest(const http_challenge_t& challenge);

    log_source_t log_{"base.http_auth"};
    scheme_t scheme_ = scheme_t::none;
    string_t user_;
    protected_blob_t password_;
    http_digest_t digest_;
};

} // namespace vorlix
