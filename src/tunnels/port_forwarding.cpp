#include "tunnels/port_forwarding.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <deque>
#include <fstream>
#include <memory>
#include <unordered_map>

#include "actor/timer.h"
#include "base/crypto/secrets.h"
#include "tunnels/tunnel_connection.h"

namespace app {

using vorlix::tcp_socket_t;

namespace {

constexpr vorlix::ipv4_t loopback{127, 0, 0, 1};
constexpr uint32_t connect_ms = 15000;
constexpr uint32_t tunnel_channel = 6;

// Both ends of a session may lie on one computer, and a process has files for thousands.
constexpr size_t most_connections = 1000;

constexpr long most_attempts = 1000; // to connect: they last, though the peer may have given them up
constexpr uint32_t most_unread_answers = 10000; // by a peer who asks on

// Root may open any port, but does so only for those that every user may open.
uint16_t first_free_port() {
    uint16_t port = 1024;
    std::ifstream("/proc/sys/net/ipv4/ip_unprivileged_port_start") >> port;
    return port;
}

// For the log, which tells later where the tunnels led: "8080 to localhost:80, 5900 to nas:5900"
string_t to_text(const array_t<tunnel_config_t::entry_t>& entries) {
    string_t text;
    for (const tunnel_config_t::entry_t& entry : entries)
        text.append_separated(string_format("%u to %S", entry.port, entry.target.to_string()), ", ");
    return text;
}

class port_forwarding_t final : public service_feature_t {
public:
    using all_t = std::vector<const port_forwarding_t*>; // of one service
    port_forwarding_t(service_line_t& line, bool is_on, std::shared_ptr<all_t> all)
        : service_feature_t(is_on && line.side() == session_side_t::host
                                ? std::vector{permission_id_t::tcp_tunnel}
                                : std::vector<permission_id_t>()),
          line_(line), is_on_(is_on), all_(std::move(all)), computer_(line.remote().fingerprint) {
        all_->push_back(this);
    }
    ~port_forwarding_t() override {
        std::erase(*all_, this);
        close_all();
    }

private:
    FIBER_MSG(opened_msg_t, (uint32_t, start), (uint64_t, connection), (ref_ptr<tcp_socket_t>, socket));

    struct listener_t {
        uint16_t port;
        endpoint_t target;
        ref_ptr<tcp_socket_t> socket; // null while the port is taken
        bool has_caller = false;      // who has to wait
        bool is_noted = false;        // in the log: why there is no socket
    };

    std::vector<service_route_t> routes() override;
    void on_rights_changed() override;
    void on_line_changed() override;
    bool handle(const fiber::msg_t& message) override;
    void finish() override { close_all(); }

    bool is_viewer() const { return line_.side() == session_side_t::viewer; }
    bool is_allowed() const {
        return is_on_ && line_.rights().state(permission_id_t::tcp_tunnel).is_active();
    }

    // The rules
    void on_rules(const local::tunnel_rules_t& rules);
    void on_config(const peer::tunnel_config_t& record);
    void on_taken(const peer::tunnel_taken_t& record);
    void tell_config(peer::tunnel_config_t::kind_t kind);
    void ask();
    void answer();
    void start();
    void draw_half();
    void stop();
    void close_all();
    void listen(listener_t& listener);
    bool is_shared(const listener_t& listener) const;
    void tell_ports();
    void on_second();

    // The connections
    void on_connect(const peer::tunnel_connect_t& record);
    void on_credit(const peer::tunnel_credit_t& record);
    void on_opened(const opened_msg_t& opened);
    void on_caller(listener_t& listener);
    tunnel_connection_t& add(uint64_t number);
    template <class Call>
    void with(uint64_t number, Call call); // the connection, if it is still there
    void settle(uint64_t number);

    log_source_t log_{"tunnels"};
    service_line_t& line_;
    const bool is_on_;
    const std::shared_ptr<all_t> all_;
    const blob_t computer_; // the other one, by its fingerprint

    tunnel_config_t config_; // the viewer's as he has sent them, the host's as he has got them
    enum class state_t : uint8_t { idle, asking, running } state_ = state_t::idle;
    bool has_told_rules_ = false; // the viewer, and the host goes by them until it gets others
    bool has_request_ = false;    // the host, and hasn't answered yet
    bool may_start_ = true;       // once a second, whatever he asks for
    std::optional<uint32_t> peer_window_;

    uint32_t starts_ = 0;
    uint32_t half_ = 0; // the upper one, of the numbers of connections that begin here
    uint32_t last_connection_ = 0;
    std::vector<listener_t> listeners_;
    array_t<uint16_t> taken_there_; // the host's, as it has told
    std::unordered_map<uint64_t, tunnel_connection_t> connections_;
    std::unordered_map<const fiber::sender_t*, uint64_t> sockets_;
    std::deque<uint64_t> waiting_; // for the line, in their order
    size_t unwritten_ = 0;
    bool owes_ports_ = false; // to the viewer: one may soon be free
    bool has_taken_ = false;  // the host has told of some
    uint32_t unread_answers_ = 0;
    const std::shared_ptr<bool> attempts_ = std::make_shared<bool>(); // which each of them holds
    fiber::timer_t second_;
};

std::vector<service_route_t> port_forwarding_t::routes() {
    std::vector<service_route_t> routes = {
        from_peer(this, &port_forwarding_t::on_config),
        from_peer(this, &port_forwarding_t::on_connect),
        from_peer(this, &port_forwarding_t::on_credit),
        make_route<peer::tunnel_data_t>(service_route_t::source_t::peer,
                                        running,
                                        [this](const auto& record) {
                                            with(record.connection,
                                                 [&](auto& connection) { connection.on_data(record); });
                                        }),
        make_route<peer::tunnel_close_t>(service_route_t::source_t::peer,
                                         running,
                                         [this](const auto& record) {
                                             with(record.connection,
                                                  [&](auto& connection) { connection.on_close(); });
                                         }),
    };
    if (is_viewer()) {
        routes.push_back(from_local(this, &port_forwarding_t::on_rules));
        routes.push_back(from_peer(this, &port_forwarding_t::on_taken));
    }
    return routes;
}

// --- The rules

void port_forwarding_t::on_rules(const local::tunnel_rules_t& rules) {
    if (rules.config.is_too_long())
        return log_write_l4(log_, "there are too many rules");
    if (rules.config == config_)
        return;
    stop();
    config_ = rules.config;
    ask();
}

void port_forwarding_t::on_rights_changed() {
    if (!is_allowed())
        stop();
    else if (state_ == state_t::idle)
        ask();
}

void port_forwarding_t::ask() {
    if (!is_viewer() || !is_allowed() || (config_.is_empty() && !has_told_rules_))
        return;
    has_told_rules_ = !config_.is_empty();
    tell_config(peer::tunnel_config_t::request);
    state_ = state_t::asking;
}

void port_forwarding_t::tell_config(peer::tunnel_config_t::kind_t kind) {
    peer::tunnel_credit_t window;
    window.bytes = tunnel_connection_t::window;
    line_.tell_peer(window);
    peer::tunnel_config_t record;
    record.kind = kind;
    record.config = config_.mirrored();
    line_.tell_peer(record);
}

void port_forwarding_t::on_config(const peer::tunnel_config_t& record) {
    const bool is_request = record.kind == peer::tunnel_config_t::request;
    if (is_request == is_viewer() || !is_allowed() || record.config.is_too_long())
        return log_write_l4(log_, "ignores the peer's rules");
    if (is_viewer()) { // he has chosen them, and nobody else
        if (state_ == state_t::asking && record.config == config_)
            start();
        return;
    }
    stop();
    config_ = record.config;
    has_request_ = true;
    answer();
}

// Only those count that this side has asked for.
void port_forwarding_t::on_taken(const peer::tunnel_taken_t& record) {
    if (state_ != state_t::running)
        return;
    taken_there_ = {};
    for (const tunnel_config_t::entry_t& entry : config_.backward) {
        if (record.ports.contains(entry.port))
            taken_there_.push(entry.port);
    }
    tell_ports();
}

void port_forwarding_t::answer() {
    if (is_viewer() || !has_request_ || !may_start_ || !line_.has_room(tunnel_channel))
        return;
    has_request_ = false;
    may_start_ = false;
    tell_config(peer::tunnel_config_t::acknowledge);
    start();
}

void port_forwarding_t::start() {
    state_ = state_t::running;
    ++starts_;
    last_connection_ = 0;
    draw_half();
    for (const auto& [place, ports] :
         {std::pair("here", &config_.forward), std::pair("there", &config_.backward)}) {
        if (!ports->is_empty())
            log_write_l6(log_, "%u ports %s: %S", ports->count(), place, to_text(*ports));
    }
    for (const tunnel_config_t::entry_t& entry : config_.forward)
        listen(listeners_.emplace_back(listener_t{entry.port, entry.target, {}}));
    // Where the viewer changes his rules, another window of his may hold a port for the old ones: it hears of
    // the new ones a moment later.
    owes_ports_ = std::ranges::any_of(
        listeners_, [this](const listener_t& one) { return !one.socket && !is_shared(one); });
    if (!owes_ports_)
        tell_ports();
    second_.start(1000);
}

void port_forwarding_t::draw_half() {
    const uint32_t old = half_;
    while (half_ == 0 || half_ == old) {
        const blob_t random = random_blob(sizeof(half_));
        std::memcpy(&half_, random.data(), sizeof(half_));
    }
}

void port_forwarding_t::stop() {
    const bool was_running = state_ == state_t::running;
    state_ = state_t::idle;
    has_request_ = false;
    close_all();
    if (was_running)
        tell_ports();
}

// Programs see their connections break, not end.
void port_forwarding_t::close_all() {
    taken_there_ = {};
    listeners_.clear();
    sockets_.clear();
    waiting_.clear();
    const auto closing = std::exchange(connections_, {});
}

// Without SO_REUSEPORT: two sessions would share a port, and a program reach now one computer, now the other.
void port_forwarding_t::listen(listener_t& listener) {
    const auto socket = make_ref<tcp_socket_t>();
    const result_t result =
        listener.port < first_free_port() ? errno_to_result(EACCES) : socket->listen(loopback, listener.port);
    if (result.is_success())
        listener.socket = socket;
    else if (!std::exchange(listener.is_noted, true)) // it is tried each second, perhaps for days
        log_write_l5(log_, "port %u: %S", listener.port, result.to_string());
}

// In another window he sees the same computer, and his rules lead the port to the same place there.
bool port_forwarding_t::is_shared(const listener_t& listener) const {
    return std::ranges::any_of(*all_, [&](const port_forwarding_t* session) {
        return session != this && session->computer_ == computer_ &&
               std::ranges::any_of(session->listeners_, [&](const listener_t& other) {
                   return other.socket && other.port == listener.port && other.target == listener.target;
               });
    });
}

void port_forwarding_t::tell_ports() {
    local::tunnel_ports_t ports;
    ports.is_running = state_ == state_t::running;
    for (const listener_t& listener : listeners_) {
        auto& list = listener.socket ? ports.listening : is_shared(listener) ? ports.shared : ports.taken;
        list.push(listener.port);
    }
    if (is_viewer()) {
        ports.taken_there = taken_there_;
        return line_.tell_local(ports);
    }
    peer::tunnel_taken_t record;
    record.ports = ports.taken;
    if (std::exchange(has_taken_, !ports.taken.is_empty()) || has_taken_)
        line_.tell_peer(record);
}

void port_forwarding_t::on_second() {
    may_start_ = true;
    answer();
    if (state_ != state_t::running)
        return;
    second_.start(1000);
    std::vector<uint64_t> numbers;
    for (auto& [number, connection] : connections_) {
        connection.on_second();
        numbers.push_back(number);
    }
    for (const uint64_t number : numbers)
        settle(number);
    bool has_changed = std::exchange(owes_ports_, false);
    for (listener_t& listener : listeners_) {
        if (!listener.socket) { // the session before this one may just have ended
            listen(listener);
            has_changed |= listener.socket != nullptr;
        } else if (listener.has_caller) {
            on_caller(listener);
        }
    }
    if (has_changed)
        tell_ports();
}

// --- The connections

void port_forwarding_t::on_connect(const peer::tunnel_connect_t& record) {
    const uint64_t number = record.connection;
    if (state_ != state_t::running || connections_.contains(number) ||
        connections_.size() >= most_connections || attempts_.use_count() > most_attempts ||
        !config_.allows(record.host, record.port)) {
        log_write_l4(log_, "the peer may not connect to %S:%u", record.host.substr(0, 100), record.port);
        unread_answers_ = line_.has_room(tunnel_channel) ? 0 : unread_answers_ + 1;
        if (unread_answers_ > most_unread_answers)
            return line_.end(result_protocol_error);
        peer::tunnel_close_t close;
        close.connection = number;
        return line_.tell_peer(close);
    }
    if (number >> 32 == half_) // both have drawn the same
        draw_half();
    add(number);
    fiber::fiber_spawn([fiber = line_.fiber(),
                        start = starts_,
                        number,
                        host = record.host,
                        port = record.port,
                        attempt = attempts_] {
        auto socket = make_ref<tcp_socket_t>();
        const result_t result = host.is_empty() ? socket->connect(loopback, port, connect_ms)
                                                : socket->connect_host(host, port, true, connect_ms);
        socket->unbind_loop();
        if (!result.is_success())
            socket = nullptr;
        fiber->post(make_ref<opened_msg_t>(start, number, std::move(socket)));
    });
}

void port_forwarding_t::on_opened(const opened_msg_t& opened) {
    if (opened.start != starts_)
        return;
    with(opened.connection, [&](tunnel_connection_t& connection) {
        if (opened.socket) {
            opened.socket->bind_current_loop();
            sockets_[opened.socket.get()] = opened.connection;
        }
        connection.set_socket(opened.socket);
    });
}

void port_forwarding_t::on_caller(listener_t& listener) {
    listener.has_caller = true;
    if (connections_.size() >= most_connections)
        return;
    const auto socket = make_ref<tcp_socket_t>();
    listener.has_caller = false;
    if (const result_t result = socket->accept(*listener.socket); !result.is_success())
        return log_write_l4(log_, "port %u: %S", listener.port, result.to_string());
    const uint64_t number = uint64_t{half_} << 32 | ++last_connection_;
    peer::tunnel_connect_t record;
    record.host = listener.target.host_text();
    record.port = listener.target.first_port();
    record.connection = number;
    line_.tell_peer(record);
    add(number).set_socket(socket);
    sockets_[socket.get()] = number;
    settle(number);
}

tunnel_connection_t& port_forwarding_t::add(uint64_t number) {
    return connections_.try_emplace(number, line_, number, peer_window_, unwritten_).first->second;
}

template <class Call>
void port_forwarding_t::with(uint64_t number, Call call) {
    const auto found = connections_.find(number);
    if (found == connections_.end())
        return;
    call(found->second);
    settle(number);
}

void port_forwarding_t::settle(uint64_t number) {
    const auto found = connections_.find(number);
    if (found == connections_.end())
        return;
    if (found->second.begins_to_wait())
        waiting_.push_back(number);
    if (!found->second.is_over())
        return;
    sockets_.erase(found->second.socket());
    const auto closing = connections_.extract(found);
}

void port_forwarding_t::on_credit(const peer::tunnel_credit_t& record) {
    if (record.connection == 0)
        peer_window_ = record.bytes;
    else
        with(record.connection, [&](tunnel_connection_t& connection) { connection.on_credit(record.bytes); });
}

// Each sends one record, and then waits behind all others.
void port_forwarding_t::on_line_changed() {
    answer();
    while (!waiting_.empty() && line_.has_room(tunnel_channel)) {
        const uint64_t number = waiting_.front();
        waiting_.pop_front();
        with(number, [](tunnel_connection_t& connection) { connection.send_more(); });
    }
}

bool port_forwarding_t::handle(const fiber::msg_t& message) {
    if (const auto* const opened = msg_cast<opened_msg_t>(message)) {
        on_opened(*opened);
        return true;
    }
    const auto* const notice = msg_cast<fiber::base_msg_t>(message);
    if (!notice)
        return false;
    if (notice->sender == &second_) {
        on_second();
        return true;
    }
    if (const auto found = sockets_.find(notice->sender); found != sockets_.end()) {
        with(found->second, [&](tunnel_connection_t& connection) { connection.on_message(message); });
        return true;
    }
    for (listener_t& listener : listeners_) {
        if (listener.socket.get() == notice->sender) {
            on_caller(listener);
            return true;
        }
    }
    return false;
}

} // namespace

service_feature_maker_t port_forwarding() {
    return [all = std::make_shared<port_forwarding_t::all_t>()](service_line_t& line) {
        const bool is_on = line.process().settings().is_on("kl.features.tcp_tun");
        return std::make_unique<port_forwarding_t>(line, is_on, all);
    };
}

} // namespace app
