#include "link/race.h"

#include <algorithm>
#include <utility>

#include "actor/timer.h"
#include "actor/wait.h"
#include "base/system/random.h"
#include "link/open_line.h"

namespace vorlix {

namespace {

constexpr uint32_t connect_time = 15000;   // ms
constexpr uint32_t time_after_last = 5000; // ms: the other end may still get through
constexpr uint32_t punching_time = 10000;  // ms
constexpr uint32_t shortest_pause = 50;    // ms; of random length, or both ends would miss each other again
constexpr uint32_t longest_pause = 450;    // and again
constexpr size_t max_attempts = 20;        // the list is a stranger's
constexpr size_t max_incoming = 20;

// Where a stranger may send this computer: not to itself, nor to many at once.
bool is_allowed(const address_entry_t& entry) {
    const uint32_t first = entry.address >> 24;
    return entry.port != 0 && first != 0 && first != 127 && first < 224;
}

bool is_less(const blob_t& a, const blob_t& b) {
    return std::ranges::lexicographical_compare(a.bytes(), b.bytes());
}

} // namespace

race_t::race_t(ref_ptr<tls_credentials_t> credentials, const blob_t& own_fingerprint, blob_t fingerprint,
               dispatcher_t& helper)
    : credentials_(std::move(credentials)), fingerprint_(std::move(fingerprint)), helper_(helper),
      waits_(is_less(fingerprint_, own_fingerprint)) {}

result_t race_t::run(ref_ptr<packet_stream_t>& winner) {
    struct guard_t {
        race_t& race;
        ~guard_t() {
            race.is_over_ = true;
            race.fiber_ = nullptr;
            race.incoming_.clear();
        }
    } const guard{*this};
    fiber_ = ref_ptr(&fiber::calling_fiber());
    const fiber::fiber_children_guard children;

    fiber::timer_t end;
    uint32_t running = start_attempts();
    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const selected = msg_cast<select_msg_t>(*message, *this)) {
            winner = selected->stream;
            if (waits_)
                return result_success;
            winner->bind_current_loop();
            const result_t result = make_ref<packet_channel_t>(winner, false)->send(0, bare_packet_t());
            winner->unbind_loop();
            return result;
        }
        if (msg_cast<news_msg_t>(*message, *this)) {
            running += start_attempts();
            end.cancel();
        } else if (msg_cast<fiber::quit_info_msg_t>(*message) && running > 0) {
            --running;
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, end)) {
            return result_timeout;
        }
        if (running == 0 && started_ > 0)
            end.start(time_after_last);
    }
    return result_quit;
}

void race_t::add_addresses(const array_t<address_entry_t>& addresses, uint16_t own_port) {
    if (is_over_)
        return;
    for (const address_entry_t& address : addresses) {
        const bool is_known = std::ranges::find(attempts_, address, &attempt_t::address) != attempts_.end();
        if (is_allowed(address) && !is_known && attempts_.size() < max_attempts)
            attempts_.push_back({address, own_port});
    }
    if (fiber_)
        fiber_->post(make_ref<news_msg_t>(this));
}

void race_t::add_incoming(ref_ptr<packet_stream_t> stream) {
    if (is_over_ || incoming_.size() >= max_incoming)
        return;
    incoming_.push_back(std::move(stream));
    if (fiber_)
        fiber_->post(make_ref<news_msg_t>(this));
}

bool race_t::expects(const ip_address_t& address, uint16_t port) const {
    return std::ranges::any_of(attempts_, [&](const attempt_t& attempt) {
        return ip_address_t(ipv4_t(attempt.address.address)) == address && attempt.address.port == port;
    });
}

bool race_t::expects(const ip_address_t& address) const {
    return std::ranges::any_of(attempts_, [&](const attempt_t& attempt) {
        return ip_address_t(ipv4_t(attempt.address.address)) == address;
    });
}

uint32_t race_t::start_attempts() {
    uint32_t count = 0;
    const auto start = [&](callable_t<void()> attempt) {
        fiber::fiber_spawn(std::move(attempt))->watch();
        ++count;
    };
    for (; started_ < attempts_.size(); ++started_) {
        const auto [entry, own_port] = attempts_[started_];
        const ipv4_t address(entry.address);
        if (entry.kind == punched_address && own_port != 0)
            start([=, this, port = entry.port] { try_punched(address, port, own_port); });
        else if (entry.kind != punched_address)
            start([=, this, port = entry.port] { try_listener(address, port); });
    }
    for (auto& stream : std::exchange(incoming_, {}))
        start([this, stream] { check(stream); });
    return count;
}

void race_t::try_listener(ipv4_t address, uint16_t port) {
    const auto socket = make_ref<tcp_socket_t>();
    ref_ptr<packet_stream_t> stream;
    uint16_t flags = hello_packet_t::is_peer;
    result_t result = socket->connect(address, port, connect_time);
    if (result.is_success())
        result = open_line(socket, *credentials_, false, flags, stream, &helper_);
    log_write_l6(log_, "%S:%u: %S", address.to_string(), port, result.to_string());
    if (result.is_success())
        check(stream);
}

// A router may refuse the first packets, which come before the other end has sent its own.
void race_t::try_punched(ipv4_t address, uint16_t port, uint16_t own_port) {
    const fiber::deadline_t deadline(punching_time);
    while (true) {
        const auto socket = make_ref<tcp_socket_t>();
        socket->set_reuse(true);
        socket->set_bind_port(own_port);
        ref_ptr<packet_stream_t> stream;
        uint16_t flags = hello_packet_t::is_peer;
        result_t result = socket->connect(address, port, connect_time);
        if (result.is_success())
            result = open_line(socket, *credentials_, waits_, flags, stream, &helper_);
        log_write_level(log_,
                        result.is_success() ? 6 : 7, // it is tried some twenty times
                        "%S:%u from port %u: %S",
                        address.to_string(),
                        port,
                        own_port,
                        result.to_string());
        if (result.is_success())
            return check(stream);
        if (result == result_quit || deadline.left() == 0 ||
            !fiber::fiber_sleep(random_between(shortest_pause, longest_pause)))
            return;
    }
}

void race_t::check(const ref_ptr<packet_stream_t>& stream) {
    if (peer_fingerprint(*stream) != fingerprint_)
        return log_write_l4(log_, "another computer answers");
    if (waits_) {
        stream->bind_current_loop();
        const auto channel = make_ref<packet_channel_t>(stream, false);
        channel->records().add<bare_packet_t>();
        ref_ptr<packet_t> choice;
        const result_t result = channel->receive_record(choice);
        stream->unbind_loop();
        if (!result.is_success())
            return log_write_l6(log_, "not chosen: %S", result.to_string());
    }
    if (fiber_)
        fiber_->post(make_ref<select_msg_t>(this, stream));
}

} // namespace vorlix
