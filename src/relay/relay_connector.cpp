#include "relay/relay_connector.h"

#include <algorithm>
#include <array>

#include "net/http_proxy_stream.h"
#include "net/resolver.h"
#include "net/socks_proxy_stream.h"
#include "net/tcp_socket.h"
#include "net/tls_stream.h"
#include "relay/handshake.h"
#include "relay/packets/all.h"

namespace vorlix {

namespace {

constexpr uint32_t max_moves = 3; // from one list of relays to the next, without a pause
constexpr version_range_t protocol_versions = {2, 3};
constexpr result_t not_wanted = {result_category_t::vorlix, 19}; // a status without a name

// These say only that a method doesn't fit here.
bool is_inapplicable(result_t result) {
    return result == result_disabled || result == result_no_proxy_found || result == result_not_supported;
}

result_t reason_of(const login_result_packet_t& farewell) {
    return farewell.result.is_success() ? result_t(result_closed) : farewell.result;
}

std::vector<endpoint_t> relays_of(const relay_address_list_t& list) {
    std::vector<endpoint_t> relays;
    for (const relay_address_group_t& group : list.groups) {
        for (const relay_address_t& address : group.addresses)
            relays.push_back(address.endpoint);
    }
    return relays;
}

} // namespace

bool relay_has_refused(result_t result, const ref_ptr<login_result_packet_t>& farewell) {
    return result == vorlix_invalid_ver || result == not_wanted ||
           (farewell && (farewell->flags & login_result_packet_t::is_final));
}

relay_connector_t::relay_connector_t(const config_store_t& store, ref_ptr<identity_t> identity,
                                     callable_t<void()> on_change)
    : store_(store), identity_(std::move(identity)), on_change_(std::move(on_change)) {
    status_.last_result = vorlix_unknown;
}

void relay_connector_t::set_pace(const relay_pace_t& pace) {
    if (pace == pace_)
        return;
    is_pause_over_ = pace.pause.first_ms < pace_.pause.first_ms;
    pace_ = pace;
    pause_ms_ = pace_.pause.first_ms;
    attempt_ms_ = pace_.attempt.first_ms;
}

void relay_connector_t::reset_pauses() {
    pause_ms_ = pace_.pause.first_ms;
    is_first_pause_ = true;
}

void relay_connector_t::begin() {
    attempt_ms_ = pace_.attempt.first_ms;
    status_.waits = 0;
    status_.attempts = {};
}

bool relay_connector_t::pause() {
    uint32_t left = pace_.pause.vary(pause_ms_);
    if (std::exchange(is_first_pause_, false))
        left = std::min(left, first_pause());
    else
        pause_ms_ = pace_.pause.next(pause_ms_);
    attempt_ms_ = pace_.attempt.next(attempt_ms_);
    log_write_l7(log_, "the next try is in %u ms", left);
    status_.state = relay_state_t::waiting;
    is_pause_over_ = false;
    changed();
    while (left > 0 && !is_pause_over_) {
        const uint32_t step = left % 1000 ? left % 1000 : 1000;
        if (!fiber::fiber_sleep(step))
            return false;
        left -= step;
    }
    ++status_.waits;
    return true;
}

void relay_connector_t::end(result_t result, relay_state_t state) {
    status_.state = state;
    status_.last_result = result;
    changed();
}

bool relay_connector_t::has_other_proxy() const {
    proxy_settings_t now = proxies_;
    now.load(store_);
    return now != proxies_;
}

void relay_connector_t::changed() const {
    if (on_change_)
        on_change_();
}

void relay_connector_t::load_settings() {
    methods_ = connection_methods_parse(store_.read_text("kl.vorlix.conn_methods"));
    std::ranges::stable_partition(
        methods_, [&](const connection_method_t& method) { return method.name() == preferred_; });
    proxies_.load(store_);
    credentials_ = identity_->relay_credentials(store_);
}

result_t relay_connector_t::connect(std::vector<endpoint_t> relays, packet_line_t& line) {
    load_settings();
    status_.state = relay_state_t::connecting;
    result_t result = result_relay_offline;
    for (uint32_t i = 0; i < max_moves && !relays.empty(); ++i) {
        result = try_all(relays, line);
        relays = farewell_ ? relays_of(farewell_->relays) : std::vector<endpoint_t>();
        if (relay_has_refused(result, farewell_))
            break;
    }
    if (result != result_quit)
        status_.last_result = result.is_success() ? result_t(vorlix_unknown) : result;
    return result;
}

result_t relay_connector_t::try_all(const std::vector<endpoint_t>& relays, packet_line_t& line) {
    result_t failure = result_no_proxy_found;
    for (const endpoint_t& relay : relays) {
        for (const connection_method_t& method : methods_) {
            status_.current_method = method.name();
            farewell_ = nullptr;
            log_write_l7(log_, "tries %S by %S", relay.to_string(), method.name());
            const result_t result = attempt(method, relay, line);
            if (result == result_quit)
                return result;
            const bool is_news = status_.note_attempt(method.name(), result);
            if (result.is_success()) {
                relay_ = relay;
                status_.state = relay_state_t::connected;
                changed();
                return result;
            }
            // A relay may be away for days, in which the log would lose all else.
            log_write_level(log_,
                            !is_news                  ? 7
                            : is_inapplicable(result) ? 6
                                                      : 4,
                            "no way to %S by %S: %S",
                            relay.to_string(),
                            method.name(),
                            result.to_string());
            if (relay_has_refused(result, farewell_) || (farewell_ && !farewell_->relays.groups.is_empty()))
                return result;
            if ((!is_inapplicable(result) || is_inapplicable(failure)) && !is_obstacle(failure))
                failure = result;
        }
    }
    farewell_ = nullptr;
    return failure;
}

result_t relay_connector_t::attempt(const connection_method_t& method, const endpoint_t& relay,
                                    packet_line_t& line) {
    if (!method.is_proxy() && proxies_.mandatory)
        return result_disabled;
    if (!method.is_forced && !relay.has_port(method.port))
        return result_not_supported;
    const deadline_t deadline(attempt_ms_);
    ref_ptr<stream_t> stream;
    try {
        const result_t result = method.is_proxy() ? reach_through_proxy(method, relay, deadline, stream)
                                                  : reach_relay(method, relay, deadline, stream);
        return result.is_success() ? greet(method, std::move(stream), deadline, line) : result;
    } catch (const invalid_state_exception_t& exception) { // the settings for TLS make no sense
        log_write_l4(log_, "%S", exception.message());
        return result_invalid_state;
    }
}

result_t relay_connector_t::reach_relay(const connection_method_t& method, const endpoint_t& relay,
                                        deadline_t deadline, ref_ptr<stream_t>& stream) {
    changed();
    ipv4_t ipv4;
    ipv6_t ipv6;
    if (const result_t result = dns_resolve(relay.host_text(), ipv4, ipv6, deadline); !result.is_success())
        return result;
    const auto socket = make_ref<tcp_socket_t>();
    socket->set_reuse(true); // direct connections between computers leave by the same port
    stream = socket;
    return socket->connect(ipv4, ipv6, method.port, deadline);
}

result_t relay_connector_t::reach_through_proxy(const connection_method_t& method, const endpoint_t& relay,
                                                deadline_t deadline, ref_ptr<stream_t>& stream) {
    const bool is_http = method.kind == connection_method_t::kind_t::http_proxy;
    const proxy_address_t& proxy = is_http ? proxies_.http : proxies_.socks;
    if (proxy.host.is_empty())
        return result_no_proxy_found;
    changed();
    const auto socket = make_ref<tcp_socket_t>();
    if (const result_t result = socket->connect_host(proxy.host, proxy.port, true, deadline);
        !result.is_success())
        return result;

    const auto open = [&](const auto& tunnel) {
        tunnel->set_base(socket);
        stream = tunnel;
        return tunnel->connect(relay.host_text(), method.port, proxies_.user, proxies_.password, deadline);
    };
    return is_http ? open(make_ref<http_proxy_stream_t>()) : open(make_ref<socks_proxy_stream_t>());
}

result_t relay_connector_t::greet(const connection_method_t& method, ref_ptr<stream_t> stream,
                                  deadline_t deadline, packet_line_t& line) {
    const auto tls = make_ref<tls_stream_t>(*credentials_);
    tls->set_base(std::move(stream));
    if (const result_t result = tls->start(true, deadline); !result.is_success())
        return result;
    log_write_l6(log_, "%S", tls->cipher_text());

    packet_line_t made{make_ref<packet_channel_t>(make_ref<packet_stream_t>(tls), false)};
    vorlix_channel_register_packets(made.channel->records());
    const auto flags = static_cast<uint16_t>((is_main_ ? hello_packet_t::is_main : 0) |
                                             (method.is_proxy() ? hello_packet_t::is_proxied : 0) |
                                             (pace_.is_quick ? hello_packet_t::has_short_timeouts : 0));
    if (const result_t result =
            handshake_connect(*made.channel, protocol_versions, made.version, flags, {}, {}, deadline);
        !result.is_success())
        return result;
    ref_ptr<packet_t> answer;
    if (const result_t result = made.channel->receive_record(answer, deadline); !result.is_success())
        return result;
    farewell_ = packet_cast<login_result_packet_t>(answer);
    if (farewell_)
        return reason_of(*farewell_);
    made.greeting = packet_cast<server_hello_packet_t>(answer);
    if (!made.greeting)
        return result_protocol_error;
    line = std::move(made);
    return result_success;
}

} // namespace vorlix
