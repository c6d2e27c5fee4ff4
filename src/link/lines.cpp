#include "link/lines.h"

#include <algorithm>
#include <utility>

#include "actor/wait.h"
#include "base/net/host.h"
#include "base/system/memory.h"
#include "link/open_line.h"
#include "relay/relay_connector.h"

namespace vorlix {

namespace {

constexpr std::chrono::seconds line_rest{25}; // for which a line is kept that nobody uses
constexpr std::chrono::seconds call_life{60}; // a little longer than its caller waits
constexpr uint32_t tidy_interval = 5000;      // ms
constexpr uint32_t connect_time = 15000;      // ms
constexpr size_t max_addresses = 8;           // of this computer's, for others

// Strangers that are there without a session, in all and from one address.
constexpr size_t max_strangers = 400;
constexpr size_t max_from_address = 50;
constexpr uint32_t place_time = 5000; // ms, for which a stranger waits for a place
// For which he has it, whoever else comes from there: without and with a line that stands. As long as some
// have none, they are the ones who go.
constexpr std::chrono::milliseconds sure_time{250}, sure_line_time{1000};
constexpr uint32_t flood = 100;    // visitors whose memory is worth to be returned
constexpr size_t max_calls = 1000; // that nobody has looked at yet: they come in bursts, and cost little
constexpr ptrdiff_t max_calls_of_caller = 100;
constexpr size_t max_sessions =
    200; // of all kinds; then nobody else gets in, as each costs memory before its login

bool is_over(const packet_client_t& client) {
    return client.state() == packet_client_t::state_t::closed ||
           client.state() == packet_client_t::state_t::disconnected;
}

// After a change of the network, a line that leads nowhere still counts as connected for half a minute.
bool is_alive(const packet_client_t& client) {
    return !is_over(client) && !client.is_silent();
}

bool is_proxied(const relay_status_t& status) {
    return !status.current_method.is_empty() && !status.current_method.view().starts_with("direct");
}

struct is_less_t {
    bool operator()(const ip_address_t& a, const ip_address_t& b) const {
        return std::ranges::lexicographical_compare(a.bytes(), b.bytes());
    }
};

struct stranger_t {
    ip_address_t from;
    std::chrono::steady_clock::time_point since;
    const void* who;
    bool has_line;
};

// Whether there is a place for one more from this address, and who has to give up his for that. Where all are
// taken, it is the oldest of the address that has the most.
bool find_place(const std::vector<stranger_t>& strangers, const ip_address_t& address, const void*& loser) {
    std::map<ip_address_t, size_t, is_less_t> counts;
    for (const stranger_t& stranger : strangers)
        ++counts[stranger.from];
    const size_t own = counts[address];
    ip_address_t from = address;
    auto latest = std::chrono::steady_clock::now();
    bool is_line_safe = false;
    if (own >= max_from_address) { // or these would push each other out
        is_line_safe = std::ranges::any_of(strangers, [&](const stranger_t& stranger) {
            return stranger.from == address && !stranger.has_line;
        });
        latest -= is_line_safe ? sure_time : sure_line_time;
    } else if (strangers.size() >= max_strangers) {
        const auto most = std::ranges::max_element(counts, {}, [](const auto& one) { return one.second; });
        if (own + 1 >= most->second)
            return false;
        from = most->first;
    } else {
        return true;
    }
    for (const stranger_t& stranger : strangers) {
        if (stranger.since <= latest && stranger.from == from && !(stranger.has_line && is_line_safe)) {
            latest = stranger.since;
            loser = stranger.who;
        }
    }
    return loser != nullptr;
}

const packet_client_t& client_of(const direct_route_t& route) {
    return route;
}
const packet_client_t& client_of(const relay_route_t& route) {
    return *route.client();
}

// A line to a relay that isn't the one by which others find this computer. It isn't made again.
class other_relay_t final : public packet_client_t {
public:
    other_relay_t(receivers_t& receivers, const relay_connector_t& connector, endpoint_t relay,
                  uint32_t echo_ms)
        : packet_client_t(receivers, other_end_t::relay, "other_relay"), connector_(connector),
          relay_(std::move(relay)), echo_ms_(echo_ms) {}
    ~other_relay_t() override { stop(); }

    const relay_status_t& status() const { return connector_.status(); }

private:
    void run() override {
        packet_line_t line;
        if (const result_t result = connector_.connect({relay_}, line); !result.is_success())
            return on_closed(result, true);
        fiber::fiber_spawn(
            [this, greeting = line.greeting] { watch_line(greeting, [this] { return echo_ms_; }); });
        (void)serve(std::move(line));
    }

    relay_connector_t connector_;
    const endpoint_t relay_;
    const uint32_t echo_ms_;
};

} // namespace

void lines_t::call_t::refuse(result_t result) const {
    direct ? direct->answer(request, result) : relay->answer(*offer, result);
}

lines_t::lines_t(config_store_t& store, callable_t<bool(uint32_t)> on_call)
    : store_(store), on_call_(std::move(on_call)), direct_(store, layer_id_t::none, "kl.vorlix.direct"),
      relay_only_(store, layer_id_t::none, "kl.vorlix.relay_only"),
      keepalive_(store, layer_id_t::none, "kl.vorlix.keepalive"),
      listen_socket_(store, layer_id_t::none, "kl.vorlix.listen_socket") {
    helper_.start("handshakes");
}

void lines_t::open(ref_ptr<identity_t> identity) {
    identity_ = std::move(identity);
    client_ = make_ref<vorlix_client>(store_, identity_, receivers);
    own_relay_ = make_ref<relay_route_t>(*this, client_, [this] { return is_proxied(client_->status()); });
    helper_.post([credentials = identity_->peer_credentials(store_)] { credentials->warm_up(); });
    client_->start();
}

// Others run while a line ends, and find no trace of it here. Sessions may hold it longer.
void lines_t::close() {
    calls_.clear();
    const auto relay = std::exchange(own_relay_, nullptr);
    const auto relays = std::exchange(relays_, {});
    const auto direct_routes = std::exchange(direct_routes_, {});
    for (const auto& session : std::vector(sessions))
        session->quit();
    if (client_)
        client_->stop();
    for (const auto& entry : relays)
        entry.route->client()->stop();
    for (const auto& entry : direct_routes)
        entry.route->stop();
    if (const auto tidier = std::exchange(tidier_, nullptr))
        tidier->quit();
}

void lines_t::say_goodbye(deadline_t deadline) {
    while (leaving > 0 && deadline.left() > 0 && fiber::fiber_sleep(5))
        ;
    std::vector<ref_ptr<packet_client_t>> lines;
    if (is_open())
        lines.push_back(client_);
    for (const auto& entry : relays_)
        lines.push_back(entry.route->client());
    for (const auto& entry : direct_routes_)
        lines.push_back(entry.route);
    for (const auto& line : lines) {
        line->request_send();
        if (line->state() == packet_client_t::state_t::connected && deadline.left() > 0)
            fiber::fiber_wait_for<packet_client_t::send_ntf_msg_t>(*line, deadline);
    }
}

// Lines

ref_ptr<direct_route_t> lines_t::to_address(const endpoint_t& address) {
    // The ports count: there may be several computers, or installations, behind one address. An attempt that
    // its caller has given up is left alone: it knows nothing of a VPN that has come since.
    const auto found = std::ranges::find_if(direct_routes_, [&](const auto& entry) {
        const bool is_given_up =
            entry.route->state() == packet_client_t::state_t::initial && entry.route.is_only_reference();
        return entry.address.is_set() && entry.address.to_string() == address.to_string() && !is_given_up &&
               is_alive(*entry.route);
    });
    if (found != direct_routes_.end())
        return found->route;
    const auto dial = [this, address](ref_ptr<packet_stream_t>& stream) {
        const auto socket = make_ref<tcp_socket_t>();
        const uint16_t port = address.first_port() ? address.first_port() : usual_port;
        uint16_t flags = 0;
        result_t result = socket->connect_host(address.host_text(), port, false, connect_time);
        if (result.is_success())
            result = open_line(socket, *identity_->peer_credentials(store_), false, flags, stream, &helper_);
        log_write_l6(log_, "%S: %S", address.to_string(), result.to_string());
        return result;
    };
    return add_route({make_ref<direct_route_t>(*this, dial), address});
}

lines_t::peer_line_t lines_t::to_peer(const blob_t& fingerprint) {
    const auto found = std::ranges::find_if(direct_routes_, [&](const auto& entry) {
        return entry.race && entry.race->fingerprint() == fingerprint && is_alive(*entry.route);
    });
    if (found != direct_routes_.end())
        return {found->route, found->race};
    const auto race =
        make_ref<race_t>(identity_->peer_credentials(store_), identity_->fingerprint(), fingerprint, helper_);
    const auto open = [race](ref_ptr<packet_stream_t>& stream) {
        const result_t result = race->run(stream);
        return result.is_success() ? try_large_packets(stream) : result;
    };
    return {add_route({make_ref<direct_route_t>(*this, open), {}, race}), race};
}

ref_ptr<direct_route_t> lines_t::add_route(entry_t<direct_route_t> entry) {
    const auto route = entry.route;
    direct_routes_.push_back(std::move(entry));
    route->start();
    keep_tidy();
    return route;
}

ref_ptr<relay_route_t> lines_t::to_relay(const endpoint_t& relay) {
    const auto& greeting = client_->line().greeting;
    const string_t name = relay.to_string();
    if (!relay.is_set() || (greeting && endpoint_t(greeting->relay).to_string() == name))
        return own_relay_;
    for (const auto& entry : relays_) {
        if (entry.address.to_string() == name && is_alive(*entry.route->client()))
            return entry.route;
    }
    relay_connector_t connector(store_, identity_);
    connector.prefer_method(client_->status().current_method);
    const auto client = make_ref<other_relay_t>(receivers, connector, relay, client_->pace().echo_ms);
    const auto route = make_ref<relay_route_t>(
        *this, client, [other = client.get()] { return is_proxied(other->status()); });
    relays_.push_back({route, relay});
    client->start();
    keep_tidy();
    return route;
}

// Who comes in

void lines_t::accept(ref_ptr<tcp_socket_t> socket, bool is_punched) {
    ip_address_t address;
    uint16_t port = 0;
    if (!is_open() || !socket->peer_address(address, port))
        return;
    ++visitors_;
    keep_tidy();
    const auto race = is_punched ? find_race(address, port) : nullptr;
    if (is_punched && !race)
        return log_write_l4(log_, "%S:%u isn't expected", address.to_string(), port);

    if (!wait_for_place(address))
        return;
    struct guard_t {
        std::vector<greeting_t>& greetings;
        const fiber::fiber_t& fiber = fiber::calling_fiber();
        ~guard_t() {
            std::erase_if(greetings, [this](const greeting_t& greeting) { return greeting.fiber == &fiber; });
        }
    } const guard{greetings_};

    ref_ptr<packet_stream_t> stream;
    uint16_t flags = hello_packet_t::is_peer;
    const result_t result = open_line(std::move(socket),
                                      *identity_->peer_credentials(store_),
                                      !race || race->waits(),
                                      flags,
                                      stream,
                                      &helper_);
    log_write_l6(log_, "%S:%u comes in: %S", address.to_string(), port, result.to_string());
    if (!result.is_success() || !is_open())
        return;
    if (!race && !(flags & hello_packet_t::is_peer)) {
        auto open = [stream](ref_ptr<packet_stream_t>& out) mutable {
            out = std::exchange(stream, nullptr);
            return result_t(result_success);
        };
        add_route({make_ref<direct_route_t>(*this, std::move(open)), {}, {}, address});
        return;
    }
    const blob_t fingerprint = peer_fingerprint(*stream);
    for (const auto& entry : direct_routes_) {
        if (entry.race && !entry.race->is_over() && entry.race->fingerprint() == fingerprint)
            return entry.race->add_incoming(std::move(stream));
    }
    log_write_l4(log_, "%S:%u looks for a session that isn't there", address.to_string(), port);
}

// Then he has it as the calling fiber.
bool lines_t::wait_for_place(const ip_address_t& address) {
    if (take_place(address))
        return true;
    const auto own = static_cast<size_t>(std::ranges::count(waiting_, address));
    if (waiting_.size() >= max_strangers || own >= max_from_address)
        return false;
    waiting_.push_back(address);
    const deadline_t deadline(place_time);
    bool has_place = false;
    while (!has_place && deadline.left() > 0 && fiber::fiber_sleep(50))
        has_place = take_place(address);
    waiting_.erase(std::ranges::find(waiting_, address));
    return has_place;
}

bool lines_t::take_place(const ip_address_t& address) {
    std::vector<stranger_t> strangers;
    for (const greeting_t& greeting : greetings_)
        strangers.push_back({greeting.from, greeting.since, greeting.fiber.get(), false});
    for (const auto& entry : direct_routes_) {
        if (!entry.from.is_zero() && entry.route.is_only_reference() && !is_over(*entry.route))
            strangers.push_back({entry.from, entry.last_use, entry.route.get(), true});
    }
    const void* loser = nullptr;
    if (!find_place(strangers, address, loser))
        return false;
    greetings_.push_back({ref_ptr(&fiber::calling_fiber()), address});
    if (loser)
        drop_stranger(loser);
    return true;
}

// Others run while he goes, and find no trace of him here.
void lines_t::drop_stranger(const void* who) {
    log_write_l5(log_, "a stranger gives up his place");
    const auto greeting =
        std::ranges::find_if(greetings_, [&](const greeting_t& one) { return one.fiber.get() == who; });
    if (greeting != greetings_.end()) {
        const ref_ptr<fiber::fiber_t> fiber = greeting->fiber;
        greetings_.erase(greeting);
        return fiber->quit();
    }
    const auto found =
        std::ranges::find_if(direct_routes_, [&](const auto& entry) { return entry.route.get() == who; });
    const ref_ptr<direct_route_t> route = found->route;
    direct_routes_.erase(found);
}

ref_ptr<race_t> lines_t::find_race(const ip_address_t& address, uint16_t port) const {
    for (const auto& entry : direct_routes_) {
        if (entry.race && !entry.race->is_over() && entry.race->expects(address, port))
            return entry.race;
    }
    for (const auto& entry : direct_routes_) { // some routers change the port
        if (entry.race && !entry.race->is_over() && entry.race->expects(address))
            return entry.race;
    }
    return nullptr;
}

array_t<address_entry_t> lines_t::own_addresses(const address_entry_t& outside) const {
    array_t<address_entry_t> addresses;
    array_t<network_interface_t> interfaces;
    if (listen_port_ != 0 && network_interfaces_enumerate(interfaces)) {
        size_t left_out = interfaces.count() > max_addresses ? interfaces.count() - max_addresses : 0;
        // Each group of containers has one, behind that by which the others find this computer.
        const ipv4_t own = left_out > 0 ? own_network_address() : ipv4_t();
        for (const network_interface_t& one : interfaces) {
            if (left_out > 0 && one.address != own)
                --left_out;
            else
                addresses.push({race_t::listener_address, one.address.value(), listen_port_});
        }
    }
    if (outside.address != 0) {
        addresses.push({race_t::punched_address, outside.address, outside.port});
        if (listen_port_ != 0)
            addresses.push({race_t::listener_address, outside.address, listen_port_});
    }
    return addresses;
}

// Calls

result_t lines_t::add_call(direct_route_t& route, uint32_t request, uint16_t tag) {
    return add_call({.direct = ref_ptr(&route), .request = request, .tag = tag});
}

result_t lines_t::add_call(relay_route_t& route, const ref_ptr<punch_offer_t>& offer) {
    return add_call({.relay = ref_ptr(&route), .offer = offer});
}

result_t lines_t::add_call(call_t call) {
    const auto of_caller = std::ranges::count_if(calls_, [&](const auto& waiting) {
        const call_t& other = waiting.second.call;
        return call.relay ? other.relay && other.offer->peer_id == call.offer->peer_id
                          : other.direct == call.direct;
    });
    if (!is_open())
        return vorlix_client_offline;
    if (of_caller >= max_calls_of_caller || calls_.size() >= max_calls || sessions.size() >= max_sessions)
        return vorlix_overload;
    ++visitors_;
    calls_[++last_call_] = {std::move(call)};
    keep_tidy();
    const bool is_taken = on_call_(last_call_);
    if (!is_taken)
        calls_.erase(last_call_);
    return is_taken ? vorlix_success : vorlix_client_offline;
}

remote_t lines_t::caller(uint32_t number) const {
    const call_t& call = calls_.at(number).call;
    remote_t caller;
    if (call.relay) {
        caller.id = call.offer->peer_id;
    } else {
        caller.address = call.direct->remote_endpoint();
        if (const auto& channel = call.direct->line().channel)
            caller.fingerprint = peer_fingerprint(*channel->packet_stream());
    }
    return caller;
}

std::optional<lines_t::call_t> lines_t::take_call(uint32_t number) {
    auto taken = calls_.extract(number);
    return taken ? std::optional(std::move(taken.mapped().call)) : std::nullopt;
}

// Order

void lines_t::keep_tidy() {
    if (tidier_ && tidier_->state() != fiber::fiber_t::state_t::finished)
        return;
    tidier_ = fiber::fiber_create(*fiber::thread_scheduler_get(), [this] {
        while (fiber::fiber_sleep(tidy_interval) && tidy())
            ;
    });
}

bool lines_t::tidy() {
    const auto now = clock_t::now();
    while (!calls_.empty() && now - calls_.begin()->second.since > call_life) {
        const auto old = calls_.extract(calls_.begin());
        old.mapped().call.refuse(vorlix_client_offline);
    }
    drop_unused(direct_routes_);
    drop_unused(relays_);
    auto relays = relays_; // closing a port takes time
    relays.push_back({own_relay_});
    for (const auto& entry : relays) {
        if (entry.route)
            entry.route->close_port_unless(!direct_routes_.empty());
    }
    return_memory();
    return !calls_.empty() || !direct_routes_.empty() || !relays_.empty() || visitors_ >= flood;
}

// Once nobody comes any more.
void lines_t::return_memory() {
    const bool is_calm = std::exchange(seen_visitors_, visitors_) == visitors_;
    if (!is_calm || visitors_ < flood)
        return;
    visitors_ = 0;
    helper_.post([] { return_freed_memory(); });
}

template <class Route>
void lines_t::drop_unused(std::vector<entry_t<Route>>& entries) {
    const auto now = clock_t::now();
    std::vector<entry_t<Route>> dropped; // which may take time, so it is out of the list by then
    for (auto& entry : entries) {
        if (!entry.route.is_only_reference())
            entry.last_use = now;
    }
    const auto kept = std::partition(entries.begin(), entries.end(), [&](const auto& entry) {
        return !is_over(client_of(*entry.route)) && now - entry.last_use < line_rest;
    });
    std::move(kept, entries.end(), std::back_inserter(dropped));
    entries.erase(kept, entries.end());
}

} // namespace vorlix
