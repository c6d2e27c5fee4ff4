#include "net/resolver.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <resolv.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <iterator>
#include <memory>
#include <system_error>
#include <thread>

#include "actor/scheduler.h"
#include "base/errors/log.h"
#include "base/system/random.h"
#include "base/text/ascii.h"
#include "base/threads/event.h"
#include "base/threads/thread.h"
#include "net/dns_message.h"
#include "net/udp_socket.h"

namespace vorlix {

namespace {

const log_source_t log_source("resolver");

// Public name servers, for computers whose own ones don't answer.
constexpr ipv4_t public_servers[] = {{1, 1, 1, 1}, {8, 8, 8, 8}, {9, 9, 9, 9}};
constexpr uint16_t server_port = 53;
constexpr uint32_t answer_time = 2000;

FIBER_NOTICE(resolve_msg_t); // its sender knows the outcome

// Whoever types "1.234.567" means an ID, with dots as many people write them in large numbers. The system
// takes it for an old form of 1.234.2.55, where some stranger is.
bool is_grouped_number(const string_t& host) {
    in_addr address{};
    return std::ranges::count(host, '.') == 2 && inet_aton(host.c_str(), &address) != 0;
}

// Below one that the network adds to short names: "fritz.box", or a company's. Its own servers know them all.
bool is_below_own_domain(char_view_t name) {
    struct __res_state state = {};
    if (res_ninit(&state) != 0)
        return false;
    bool is_below = false;
    for (char** domain = state.dnsrch; *domain; ++domain)
        is_below |= name.ends_with(("." + ascii_to_lower(*domain)).view());
    res_nclose(&state);
    return is_below;
}

// A name that only means something in the house, or in this computer: it is nobody else's business. The same
// where nobody has it.
bool is_private_name(const string_t& host) {
    constexpr char_view_t domains[] = {
        ".local", ".lan", ".home", ".internal", ".home.arpa", ".localhost", ".test", ".invalid"};
    const string_t lower = ascii_to_lower(host);
    char_view_t name = lower;
    if (name.ends_with('.')) // which tells that nothing is missing
        name.remove_suffix(1);
    return name.find('.') == name.npos ||
           std::ranges::any_of(domains, [&](char_view_t domain) { return name.ends_with(domain); }) ||
           is_below_own_domain(name);
}

// What the system's resolver is asked. It takes as long as it likes, and can't be interrupted. So its thread
// shares nothing but this with the fiber that asks, which may be gone when the answer comes, as may the
// scheduler.
struct lookup_t {
    explicit lookup_t(string_t name) : host(std::move(name)) {}
    void run();

    const string_t host;
    event_t is_done;
    int error = 0; // the outcome is the thread's until that event
    ipv4_t ipv4;
    ipv6_t ipv6;
};

void lookup_t::run() {
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    addrinfo* first = nullptr;
    error = getaddrinfo(host.c_str(), nullptr, &hints, &first);
    for (const addrinfo* found = first; found; found = found->ai_next) {
        if (found->ai_family == AF_INET) {
            const auto* address = reinterpret_cast<const sockaddr_in*>(found->ai_addr);
            ipv4 = ipv4_t(ntohl(address->sin_addr.s_addr));
        } else if (found->ai_family == AF_INET6) {
            const auto* address = reinterpret_cast<const sockaddr_in6*>(found->ai_addr);
            std::ranges::copy(address->sin6_addr.s6_addr, ipv6.bytes.begin());
        }
    }
    if (first)
        freeaddrinfo(first);
    is_done.signal();
}

// The asking fiber's end of it.
class lookup_watch_t : public fiber::port_actor_t {
public:
    explicit lookup_watch_t(lookup_t& lookup) : lookup_(lookup) {
        scheduler().watch_add(lookup_.is_done, poll_read, [this](uint32_t) { send<resolve_msg_t>(); });
    }
    ~lookup_watch_t() override { scheduler().watch_remove(lookup_.is_done); }

private:
    lookup_t& lookup_;
};

result_t ask_system(const string_t& host, ipv4_t& ipv4, ipv6_t& ipv6, deadline_t deadline) {
    const auto lookup = std::make_shared<lookup_t>(host);
    try {
        std::thread([lookup] {
            set_current_thread_name("dns");
            lookup->run();
        }).detach();
    } catch (const std::system_error& error) {
        log_write_l4(log_source, "there is no thread to look for %S (%i)", host, error.code().value());
        return errno_to_result(error.code().value());
    }

    const lookup_watch_t watch(*lookup);
    const auto got = fiber::fiber_wait_for<resolve_msg_t>(watch, deadline);
    if (!got.message)
        return got.timed_out ? result_timeout : result_quit;
    if (lookup->error != 0) {
        log_write_l4(log_source, "%S isn't known (%i: %s)", host, lookup->error, gai_strerror(lookup->error));
        return vorlix_no_dns_entry;
    }
    ipv4 = lookup->ipv4;
    ipv6 = lookup->ipv6;
    return result_success;
}

result_t ask_public_server(const string_t& host, ipv4_t& ipv4, deadline_t deadline) {
    static std::atomic<uint32_t> queries = 0;
    const endpoint_t server(public_servers[queries++ % std::size(public_servers)], server_port);

    const blob_t question = dns_question(host, static_cast<uint16_t>(random_u64()));
    if (!question.is_set())
        return result_invalid_argument;
    udp_socket_t socket;
    if (!socket.send_to(server, question))
        return result_aborted;
    for (;;) {
        const auto got = fiber::fiber_wait_for<udp_socket_t::data_msg_t, error_msg_t>(socket, deadline);
        if (!got.message)
            return got.timed_out ? result_timeout : result_quit;
        if (const auto* error = got.as<error_msg_t>())
            return error->result;
        const auto& datagram = *got.as<udp_socket_t::data_msg_t>();
        if (datagram.source == server && datagram.source.has_port(server_port) &&
            dns_is_answer(datagram.bytes, question))
            return dns_read_answer(datagram.bytes, question, ipv4);
        log_write_l5(log_source, "%S has sent something else", datagram.source.to_string());
    }
}

} // namespace

result_t dns_resolve(const string_t& host, ipv4_t& ipv4, ipv6_t& ipv6, deadline_t deadline) {
    ipv4 = {};
    ipv6 = {};
    if (is_grouped_number(host))
        return vorlix_no_dns_entry;
    const result_t known = ask_system(host, ipv4, ipv6, deadline);
    if (known == result_quit || known == result_timeout || !ipv4.is_zero() || is_private_name(host))
        return known;

    const result_t answer = ask_public_server(host, ipv4, std::min(deadline, deadline_t(answer_time)));
    if (answer == result_quit)
        return answer;
    if (!answer.is_success())
        log_write_l4(log_source,
                     "no IPv4 address of %S: %S from a public name server, %S from the system",
                     host,
                     answer.to_string(),
                     known.to_string());
    if (ipv4.is_zero() && ipv6.is_unspecified())
        return vorlix_no_dns_entry;
    return result_success;
}

} // namespace vorlix
