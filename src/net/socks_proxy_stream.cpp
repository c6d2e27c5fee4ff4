/*
 * Opens a tunnel by a fixed exchange over the lower stream: an offer of logins, the login if the
 * proxy picks it, the request for the host, and the address that ends the answer. Each step reads
 * exactly the bytes that belong to it, because what follows the last one is already the tunnel's
 * own data. The first failure ends the exchange, and one deadline holds for all steps.
 */
#include "net/socks_proxy_stream.h"

#include <array>
#include <cstring>
#include <vector>

#include "base/errors/log.h"

namespace vorlix {

namespace {

// The same number means different things by its place in a message: 1 is the version of the login,
// the command to connect and the kind of an IPv4 address. The fixed type lets these names stand
// directly in lists of bytes.
enum : uint8_t {
    socks_version = 5,
    no_login = 0,
    login_by_password = 2,
    login_version = 1,
    not_acceptable = 0xFF,
    connect_command = 1,
    ipv4_address = 1,
    host_name = 3,
    ipv6_address = 4,
};

} // namespace

result_t socks_proxy_stream_t::connect(const string_t& host, uint16_t port, const string_t& user,
                                       const protected_blob_t& password, deadline_t deadline) {
    // The request gives the length of the name in one byte; 256 would be sent as 0.
    if (host.length() > 255)
        return result_invalid_argument;
    return negotiate([&] { return open_tunnel(host, port, user, password, deadline); });
}

result_t socks_proxy_stream_t::open_tunnel(const string_t& host, uint16_t port, const string_t& user,
                                           const protected_blob_t& password, deadline_t deadline) {
    // Sends a request and reads the first two bytes of its answer: the version, and what the proxy says to
    // it.
    uint8_t answer = 0;
    // Serves for both the offer and the request for the host, as both answers begin alike. The
    // second byte goes to answer, which a failed write or read leaves as it was.
    const auto ask = [&](const std::vector<uint8_t>& request) -> result_t {
        std::array<uint8_t, 2> reply{};
        result_t result = stream_write_all(lower(), request, deadline);
        if (result.is_success())
            result = stream_read_exact(lower(), reply, deadline);
        if (!result.is_success())
            return result;
        answer = reply[1];
        if (reply[0] == socks_version)
            return result_success;
        log_write_l4(log_, "The proxy speaks version %u of SOCKS.", reply[0]);
        return result_protocol_error;
    };

    // A login is offered only with both parts at hand; with a user alone, the proxy hears of
    // no_login only.
    const bool offers_login = !user.is_empty() && password.is_set();
    result_t result = offers_login ? ask({socks_version, 2, no_login, login_by_password})
                                   : ask({socks_version, 1, no_login});
    if (!result.is_success())
        return result;
    // Only here can the caller help by supplying a login. A proxy that turns down both kinds ends
    // in result_not_supported below.
    if (answer == not_acceptable && !offers_login)
        return result_proxy_login_required;
    // The proxy chooses: with no_login it gets no password, even if one was offered. A kind that
    // wasn't offered is refused.
    if (answer == login_by_password && offers_login)
        result = log_in(user, password, deadline);
    else if (answer != no_login)
        result = result_not_supported;
    if (!result.is_success()) {
        log_write_l4(log_, "There is no login of kind %u: %S", answer, result.to_string());
        return result;
    }

    std::vector<uint8_t> request = {
        socks_version, connect_command, 0, host_name, static_cast<uint8_t>(host.length())};
    request.insert(request.end(), host.begin(), host.end());
    // The high byte goes first: port 8080 leaves as 31 and 144.
    request.push_back(static_cast<uint8_t>(port >> 8));
    request.push_back(static_cast<uint8_t>(port));
    // Takes only the beginning of a longer answer; skip_address() has to read the rest before the
    // tunnel can be used.
    result = ask(request);
    if (!result.is_success())
        return result;
    if (answer != 0) {
        log_write_l4(log_, "The proxy refuses the tunnel: %u", answer);
        return result_not_supported;
    }
    return skip_address(deadline);
}

result_t socks_proxy_stream_t::log_in(const string_t& user, const protected_blob_t& password,
                                      deadline_t deadline) {
    std::span<const uint8_t> secret = password.bytes();
    if (!secret.empty() && secret.back() == 0) // as texts are stored
        secret = secret.first(secret.size() - 1);
    // Both lengths travel as single bytes, so the casts below need this limit.
    if (user.length() > UINT8_MAX || secret.size() > UINT8_MAX)
        return result_proxy_login_failed; // the proxy can't know it
    std::vector<uint8_t> request = {login_version, static_cast<uint8_t>(user.length())};
    // Growing later would move the bytes and leave part of the password in memory already given
    // back. A user of 4 bytes and a password of 6 need 2 + 4 + 1 + 6 = 13.
    request.reserve(request.size() + user.length() + 1 + secret.size()); // so there is one copy to wipe
    request.insert(request.end(), user.begin(), user.end());
    request.push_back(static_cast<uint8_t>(secret.size()));
    request.insert(request.end(), secret.begin(), secret.end());
    std::array<uint8_t, 2> reply{};
    result_t result = stream_write_all(lower(), request, deadline);
    // Before the result is looked at, so that a failed write leaves no password behind either.
    explicit_bzero(request.data(), request.size());
    if (result.is_success())
        result = stream_read_exact(lower(), reply, deadline);
    // A failure of the stream keeps its own result; only an answer other than 0 counts as a failed
    // login.
    return !result.is_success() || reply[1] == 0 ? result : result_t(result_proxy_login_failed);
}

// Behind the answer stands from where the proxy connects: a zero, the kind of the address, itself and its
// port.
result_t socks_proxy_stream_t::skip_address(deadline_t deadline) {
    std::array<uint8_t, 2> head{};
    if (const result_t result = stream_read_exact(lower(), head, deadline); !result.is_success())
        return result;

    // IPv4 and IPv6 have fixed sizes; a host name brings its length in one more byte.
    uint8_t size = 0;
    if (head[1] == ipv4_address) {
        size = 4;
    } else if (head[1] == ipv6_address) {
        size = 16;
    } else if (head[1] != host_name) {
        return result_protocol_error;
    } else if (const result_t result = stream_read_exact(lower(), {&size, 1}, deadline);
               !result.is_success()) {
        return result;
    }
    // The port adds two bytes: 6 in all for IPv4, up to 257 for a name.
    std::vector<uint8_t> address(size + size_t{2});
    return stream_read_exact(lower(), address, deadline);
}

} // namespace vorlix
