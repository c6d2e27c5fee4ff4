#include "net/socks_proxy_stream.h"

#include <array>
#include <vector>

#include "base/errors/log.h"

namespace vorlix {

namespace {

enum : uint8_t {
    socks_version = 5,
    no_login = 0,
    login_by_password = 2,
    connect_command = 1,
    ipv4_address = 1,
    host_name = 3,
    ipv6_address = 4,
};

} // namespace

result_t socks_proxy_stream_t::connect(const string_t& host, uint16_t port, const string_t& user,
                                       const protected_blob_t& password, deadline_t deadline) {
    if (host.length() > 255)
        return result_invalid_argument;
    const bool offers_login = !user.is_empty() && password.is_set();
    return negotiate([&] { return open_tunnel(host, port, offers_login, deadline); });
}

result_t socks_proxy_stream_t::open_tunnel(const string_t& host, uint16_t port, bool offers_login,
                                           deadline_t deadline) {
    // Sends a request and reads the first two bytes of its answer: the version, and what the proxy says to
    // it.
    uint8_t answer = 0;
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

    result_t result = offers_login ? ask({socks_version, 2, no_login, login_by_password})
                                   : ask({socks_version, 1, no_login});
    if (!result.is_success())
        return result;
    if (answer == login_by_password)
        return result_not_implemented;
    if (answer != no_login) {
        log_write_l4(log_, "The proxy wants another login: %u", answer);
        return result_not_supported;
    }

    std::vector<uint8_t> request = {
        socks_version, connect_command, 0, host_name, static_cast<uint8_t>(host.length())};
    request.insert(request.end(), host.begin(), host.end());
    request.push_back(static_cast<uint8_t>(port >> 8));
    request.push_back(static_cast<uint8_t>(port));
    result = ask(request);
    if (!result.is_success())
        return result;
    if (answer != 0) {
        log_write_l4(log_, "The proxy refuses the tunnel: %u", answer);
        return result_not_supported;
    }
    return skip_address(deadline);
}

// Behind the answer stands from where the proxy connects: a zero, the kind of the address, itself and its
// port.
result_t socks_proxy_stream_t::skip_address(deadline_t deadline) {
    std::array<uint8_t, 2> head{};
    if (const result_t result = stream_read_exact(lower(), head, deadline); !result.is_success())
        return result;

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
    std::vector<uint8_t> address(size + size_t{2});
    return stream_read_exact(lower(), address, deadline);
}

} // namespace vorlix
