#include "net/http_auth.h"

#include <initializer_list>

#include "base/bytes/encodings.h"
#include "base/crypto/base64.h"
#include "base/crypto/digest.h"
#include "base/crypto/secrets.h"
#include "base/text/ascii.h"
#include "base/text/format.h"
#include "base/text/secret_text.h"

namespace vorlix {

namespace {

// Of the parts with colons between them.
string_t md5_hex(std::initializer_list<char_view_t> parts) {
    hash_t digest(hash_algorithm_t::md5);
    char_view_t separator;
    for (const char_view_t part : parts) {
        digest.update(bytes_of(separator));
        digest.update(bytes_of(part));
        separator = ":";
    }
    return blob_to_hex(digest.final());
}

string_t quoted(char_view_t text) {
    string_t result = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\')
            result.append('\\');
        result.append(c);
    }
    result.append('"');
    return result;
}

string_t count_text(uint32_t count) {
    return string_format("%08x", count);
}

} // namespace

string_t http_digest_t::response(char_view_t user, char_view_t password, char_view_t method, char_view_t uri,
                                 std::span<const uint8_t> body) const {
    string_t login = md5_hex({user, realm, password});
    if (char_view_t(algorithm) == "MD5-sess")
        login = md5_hex({login, nonce, client_nonce});
    const string_t request =
        qop == "auth-int" ? md5_hex({method, uri, md5_hex({text_of(body)})}) : md5_hex({method, uri});
    return qop.is_empty() ? md5_hex({login, nonce, request})
                          : md5_hex({login, nonce, count_text(nonce_count), client_nonce, qop, request});
}

void http_auth_t::set_credentials(string_t user, protected_blob_t password) {
    user_ = std::move(user);
    password_ = std::move(password);
}

result_t http_auth_t::choose(const http_response_t& response) {
    const auto& challenges = response.headers.challenges;
    const auto digest = challenges.find("digest");
    const scheme_t offered = challenges.contains("basic") ? scheme_t::basic
                             : digest != challenges.end() ? scheme_t::digest
                                                          : scheme_t::none;
    if (offered == scheme_t::none) {
        log_write_l4(log_, "The proxy offers neither Basic nor Digest authentication.");
        return result_not_supported;
    }
    if (offered == scheme_)
        return result_login_failed;
    if (offered == scheme_t::digest) {
        if (const result_t result = take_digest(digest->second); !result.is_success())
            return result;
    }
    scheme_ = offered;
    return result_success;
}

result_t http_auth_t::take_digest(const http_challenge_t& challenge) {
    const auto param = [&](char_view_t name) {
        const auto found = challenge.params.find(name);
        return found == challenge.params.end() ? string_t() : found->second;
    };
    if (!challenge.params.contains("nonce")) {
        log_write_l4(log_, "The proxy's Digest challenge has no nonce.");
        return result_protocol_error;
    }

    http_digest_t digest;
    digest.realm = param("realm");
    digest.nonce = param("nonce");
    digest.opaque = param("opaque");
    digest.client_nonce = blob_to_hex(random_blob(8));
    if (digest.nonce == digest_.nonce)
        digest.nonce_count = digest_.nonce_count;

    if (!challenge.qop.is_empty()) {
        digest.qop = challenge.qop.contains("auth") ? "auth" : "auth-int";
        if (!challenge.qop.contains(digest.qop)) {
            log_write_l4(log_, "The proxy asks for an unknown quality of protection.");
            return result_not_supported;
        }
    }
    const string_t algorithm = ascii_to_lower(param("algorithm"));
    if (algorithm == "md5-sess") {
        digest.algorithm = "MD5-sess";
    } else if (algorithm != "md5" && challenge.params.contains("algorithm")) {
        log_write_l4(log_, "The proxy asks for a digest by %S.", algorithm);
        return result_not_supported;
    }
    digest_ = std::move(digest);
    return result_success;
}

result_t http_auth_t::header(char_view_t name, char_view_t method, char_view_t uri,
                             std::span<const uint8_t> body, string_t& line) {
    line.wipe(); // the login of before
    if (scheme_ == scheme_t::none)
        return result_not_supported;
    if (user_.is_empty() || !password_.is_set())
        return result_login_required;

    char_view_t password = text_of(password_.bytes());
    if (password.ends_with('\0')) // as texts are stored
        password.remove_suffix(1);

    if (scheme_ == scheme_t::basic) {
        secret_text_t login;
        login.reserve(user_.length() + 1 + static_cast<uint32_t>(password.size()));
        login += user_;
        login += ":";
        login += password;
        const secret_text_t encoded{base64_encode(bytes_of(login))};
        line = string_t(name) + ": Basic ";
        line.reserve(line.length() + encoded.length() + 2);
        line += encoded;
        line += "\r\n";
        return result_success;
    }

    ++digest_.nonce_count;
    line = string_format("%S: Digest username=%S,realm=%S,nonce=%S,uri=%S",
                         name,
                         quoted(user_),
                         quoted(digest_.realm),
                         quoted(digest_.nonce),
                         quoted(uri));
    if (!digest_.qop.is_empty())
        line += ",qop=" + digest_.qop;
    line += ",response=" + quoted(digest_.response(user_, password, method, uri, body));
    if (!digest_.qop.is_empty())
        line += ",nc=" + count_text(digest_.nonce_count) + ",cnonce=" + quoted(digest_.client_nonce);
    line += string_t(",algorithm=") + digest_.algorithm;
    if (!digest_.opaque.is_empty())
        line += ",opaque=" + quoted(digest_.opaque);
    line += "\r\n";
    return result_success;
}

} // namespace vorlix
