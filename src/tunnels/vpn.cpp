#include "tunnels/vpn.h"

#include <algorithm>

#include "actor/timer.h"
#include "tunnels/tun_device.h"
#include "tunnels/vpn_addresses.h"
#include "tunnels/vpn_records.h"

namespace app {

using local::vpn_news_t;
using peer::vpn_control_t;

namespace {

constexpr uint32_t data_channel = 6;
constexpr uint32_t control_channel = 2;

// Packets under way. Five carry nothing over a long line, and a thousand fill the fastest. So the number
// grows with what the peer takes, as TCP's slow start does.
constexpr uint32_t first_window = 5, last_window = 1000;
constexpr uint32_t packets_in_a_row = 16; // then it is the turn of others

constexpr uint32_t most_proposals = 100; // two computers without a common free address

constexpr uint32_t most_unread_words = 1000; // of a peer who only talks

constexpr std::chrono::seconds news_interval{1};

// After each attempt, whoever wants the next one: while the system takes an interface away, for up to 50 ms,
// all sessions stand still.
constexpr uint32_t rest_ms = 250;

constexpr uint32_t first_multicast = 0xE0000000; // the broadcast address lies above it, too

class vpn_t final : public service_feature_t {
public:
    using all_t = std::vector<const vpn_t*>; // of one service
    vpn_t(service_line_t& line, bool is_possible, std::shared_ptr<all_t> all)
        : service_feature_t(is_possible && line.side() == session_side_t::host
                                ? std::vector{permission_id_t::vpn}
                                : std::vector<permission_id_t>()),
          line_(line), is_possible_(is_possible), all_(std::move(all)) {
        all_->push_back(this);
    }
    ~vpn_t() override { std::erase(*all_, this); }

private:
    enum class state_t : uint8_t { off, resting, asking, agreed, running };

    std::vector<service_route_t> routes() override;
    void on_rights_changed() override;
    void on_line_changed() override;
    bool handle(const fiber::msg_t& message) override;
    void finish() override { device_.close(); }

    bool is_viewer() const { return line_.side() == session_side_t::viewer; }
    bool is_allowed() const { return line_.rights().state(permission_id_t::vpn).is_active(); }

    void on_command(const local::vpn_command_t& command);
    void on_config(const peer::vpn_address_t& record);
    void on_control(const vpn_control_t& control);
    void on_viewers_control(const vpn_control_t& control);
    void on_hosts_control(const vpn_control_t& control);
    void on_data(const peer::vpn_data_t& data);

    void begin();
    void connect();
    void ask();
    void assign();
    void propose(ipv4_t start);
    void run(ipv4_t own, ipv4_t other);
    void stop();
    void fail(vpn_news_t::error_t error);
    void send_packets();
    void send_credits();

    bool is_between(const blob_t& packet, ipv4_t from, ipv4_t to) const;
    vpn_addresses_t free_addresses() const;
    void tell(vpn_control_t::kind_t kind, ipv4_t first = {}, ipv4_t second = {});
    void tell_state(vpn_news_t::state_t state, uint8_t error = 0, bool is_error_here = true);
    void tell_traffic();

    log_source_t log_{"vpn"};
    service_line_t& line_;
    const bool is_possible_;
    const std::shared_ptr<all_t> all_;

    state_t state_ = state_t::off;
    bool is_wanted_ = false; // by the viewer: it comes back with the right
    peer::vpn_config_t config_;
    ipv4_t candidate_; // the host's; the viewer's is the next one. None while it is off
    uint32_t proposals_ = 0;
    uint32_t unread_words_ = 0;

    tun_device_t device_;
    ipv4_t own_, other_; // addresses at its two ends
    fiber::timer_t rest_;
    bool is_resting_ = false;
    uint32_t next_number_ = 0;
    uint32_t window_ = first_window, under_way_ = 0, delivered_ = 0; // the last since the window has grown
    uint32_t owed_credits_ = 0;
    bool waits_for_line_ = false;

    uint64_t sent_ = 0, received_ = 0;
    std::chrono::steady_clock::time_point last_news_;
};

std::vector<service_route_t> vpn_t::routes() {
    std::vector<service_route_t> routes = {from_peer(this, &vpn_t::on_config),
                                           from_peer(this, &vpn_t::on_control),
                                           from_peer(this, &vpn_t::on_data)};
    if (is_viewer())
        routes.push_back(from_local(this, &vpn_t::on_command));
    return routes;
}

void vpn_t::on_rights_changed() {
    if (is_allowed())
        return is_wanted_ && state_ == state_t::off ? begin() : void();
    if (state_ == state_t::off)
        return;
    stop();
    tell(vpn_control_t::stop);
    tell_state(vpn_news_t::offline);
}

// --- The viewer

void vpn_t::on_command(const local::vpn_command_t& command) {
    if (state_ != state_t::off) {
        stop();
        tell(vpn_control_t::stop);
        tell_state(vpn_news_t::offline);
    }
    is_wanted_ = command.kind != local::vpn_command_t::stop;
    if (!is_wanted_)
        return;
    config_.is_automatic = command.kind == local::vpn_command_t::start_automatic;
    config_.start = command.first;
    config_.viewer = command.first;
    config_.host = command.second;
    config_.netmask = command.netmask;
    begin();
}

void vpn_t::begin() {
    if (!is_viewer() || !is_allowed())
        return;
    if (!is_possible_)
        return line_.is_for(peer::session_channel_bit_t::vpn) ? line_.end(tramix_vpn_not_supported)
                                                              : fail(vpn_news_t::no_device);
    if (!free_addresses().is_netmask_valid())
        return fail(vpn_news_t::address_refused);
    tell_state(vpn_news_t::connecting);
    connect();
}

void vpn_t::ask() {
    state_ = state_t::asking;
    peer::vpn_address_t addresses;
    addresses.config = config_;
    line_.tell_peer(addresses);
    tell(vpn_control_t::start);
}

void vpn_t::on_viewers_control(const vpn_control_t& control) {
    if (state_ != state_t::asking)
        return log_write_l4(log_, "the host says %u, and nobody has asked", control.kind);
    const ipv4_t first(control.first), second(control.second);
    if (control.kind == vpn_control_t::propose && config_.is_automatic) {
        const auto found = free_addresses().find(first);
        if (!found)
            return fail(vpn_news_t::no_free_address);
        candidate_ = *found;
        tell(*found == first ? vpn_control_t::accept : vpn_control_t::counter, *found);
    } else if (control.kind == vpn_control_t::agreed) {
        tell(vpn_control_t::accept);
    } else if (control.kind == vpn_control_t::addresses) {
        // Those that this side has agreed to, and no others.
        const ipv4_t own(config_.is_automatic ? candidate_.value() + 1 : config_.viewer);
        const ipv4_t other(config_.is_automatic ? candidate_.value() : config_.host);
        first == own&& second == other ? run(own, other) : fail(vpn_news_t::address_refused);
    }
}

// --- The host

void vpn_t::on_config(const peer::vpn_address_t& record) {
    if (is_viewer() || state_ != state_t::off)
        return log_write_l4(log_, "ignores the peer's addresses");
    config_ = record.config;
}

void vpn_t::on_hosts_control(const vpn_control_t& control) {
    switch (control.kind) {
    case vpn_control_t::start:
        return state_ == state_t::off ? connect() : void();
    case vpn_control_t::counter:
        if (state_ == state_t::asking)
            propose(ipv4_t(control.first));
        else if (state_ == state_t::agreed)
            fail(vpn_news_t::address_refused);
        return;
    case vpn_control_t::accept:
        if (state_ == state_t::asking) {
            state_ = state_t::agreed;
            tell(vpn_control_t::agreed);
        } else if (state_ == state_t::agreed) {
            const ipv4_t own(config_.is_automatic ? candidate_.value() : config_.host);
            const ipv4_t other(config_.is_automatic ? candidate_.value() + 1 : config_.viewer);
            run(own, other);
        }
        return;
    default:
        return log_write_l4(log_, "ignores the peer's word %u", control.kind);
    }
}

void vpn_t::assign() {
    if (!is_possible_)
        return fail(vpn_news_t::no_device);
    proposals_ = 0;
    state_ = config_.is_automatic ? state_t::asking : state_t::agreed;
    if (config_.is_automatic)
        propose(ipv4_t(config_.start));
    else
        tell(vpn_control_t::agreed);
}

void vpn_t::propose(ipv4_t start) {
    const auto found = free_addresses().find(start);
    if (!found || ++proposals_ > most_proposals)
        return fail(vpn_news_t::no_free_address);
    candidate_ = *found;
    tell(vpn_control_t::propose, candidate_);
}

// --- Both

void vpn_t::connect() {
    if (is_resting_)
        state_ = state_t::resting;
    else
        is_viewer() ? ask() : assign();
}

vpn_addresses_t vpn_t::free_addresses() const {
    std::vector<vorlix::network_t> used = networks_in_use();
    used.push_back({line_.remote().address.ipv4(), ipv4_t(UINT32_MAX)}); // this session's own line
    for (const vpn_t* const other : *all_) { // it may have agreed to its own, and have no interface yet
        if (other != this)
            used.push_back({other->candidate_, ipv4_t(UINT32_MAX)});
    }
    return {std::move(used), ipv4_t(config_.netmask)};
}

void vpn_t::on_control(const vpn_control_t& control) {
    if (control.kind == vpn_control_t::credit) {
        under_way_ -= under_way_ > 0;
        if (++delivered_ >= window_) {
            delivered_ = 0;
            window_ = std::min(window_ * 2, last_window);
        }
        return send_packets();
    }
    unread_words_ = line_.has_room(control_channel) ? 0 : unread_words_ + 1;
    if (unread_words_ > most_unread_words)
        return line_.end(result_protocol_error);
    if (control.kind == vpn_control_t::stop || control.kind == vpn_control_t::error) {
        const bool is_error = control.kind == vpn_control_t::error;
        if (state_ == state_t::off || (is_error && !control.ends))
            return;
        stop();
        is_wanted_ = false;
        return is_error ? tell_state(vpn_news_t::failed, control.code, false)
                        : tell_state(vpn_news_t::offline);
    }
    if (!is_allowed()) {
        log_write_l4(log_, "the peer has no right to a VPN");
        return control.kind == vpn_control_t::start ? fail(vpn_news_t::not_allowed) : void();
    }
    is_viewer() ? on_viewers_control(control) : on_hosts_control(control);
}

void vpn_t::run(ipv4_t own, ipv4_t other) {
    if (!free_addresses().is_pair_free(own, other))
        return fail(vpn_news_t::address_refused);
    if (!device_.open(own, other, ipv4_t(config_.netmask)))
        return fail(vpn_news_t::broken_device);
    own_ = own;
    other_ = other;
    sent_ = received_ = 0;
    state_ = state_t::running;
    window_ = first_window;
    under_way_ = delivered_ = 0;
    if (!is_viewer())
        tell(vpn_control_t::addresses, other, own);
    vpn_news_t news;
    news.kind = vpn_news_t::addresses;
    news.here = own.value();
    news.there = other.value();
    line_.tell_local(news);
    tell_state(vpn_news_t::connected);
    device_.request_readable();
}

void vpn_t::stop() {
    if (state_ != state_t::off && !is_resting_) {
        is_resting_ = true;
        rest_.start(rest_ms);
    }
    state_ = state_t::off;
    candidate_ = {};
    owed_credits_ = 0;
    device_.close();
}

void vpn_t::fail(vpn_news_t::error_t error) {
    stop();
    is_wanted_ = false;
    tell_state(vpn_news_t::failed, error);
    vpn_control_t told;
    told.kind = vpn_control_t::error;
    told.code = error;
    line_.tell_peer(told);
}

void vpn_t::tell(vpn_control_t::kind_t kind, ipv4_t first, ipv4_t second) {
    vpn_control_t control;
    control.kind = kind;
    control.first = first.value();
    control.second = second.value();
    line_.tell_peer(control);
}

void vpn_t::tell_state(vpn_news_t::state_t state, uint8_t error, bool is_error_here) {
    static constexpr const char* states[] = {"off", "connecting", "connected", "failed"};
    log_write_l6(log_, "%s%S", states[state], error ? string_format(", with error %u", error) : string_t());
    vpn_news_t news;
    news.state = state;
    news.error = error;
    news.is_error_here = is_error_here;
    line_.tell_local(news);
}

// --- Packets

bool vpn_t::handle(const fiber::msg_t& message) {
    if (msg_cast<fiber::timer_t::expired_msg_t>(message, rest_)) {
        is_resting_ = false;
        if (state_ == state_t::resting)
            connect();
        return true;
    }
    const bool is_its = msg_cast<tun_device_t::readable_msg_t>(message, device_);
    if (is_its)
        send_packets();
    return is_its;
}

// A VPN joins two computers, and no networks behind them. The system would send on what is for others, take
// what comes in their names, and hand over what programs had sent to others before there was a VPN.
bool vpn_t::is_between(const blob_t& packet, ipv4_t from, ipv4_t to) const {
    constexpr uint32_t header = 20;
    if (packet.size() < header || *packet.data() >> 4 != 4)
        return false;
    byte_reader_be_t reader({packet.data() + 12, 8});
    uint32_t sender = 0, receiver = 0;
    reader.read_u32(sender);
    reader.read_u32(receiver);
    return sender == from.value() &&
           (receiver == to.value() || receiver == to.broadcast(ipv4_t(config_.netmask)).value() ||
            receiver >= first_multicast);
}

void vpn_t::send_packets() {
    for (uint32_t i = 0; state_ == state_t::running && i < packets_in_a_row; ++i) {
        waits_for_line_ = !line_.has_room(data_channel);
        if (waits_for_line_ || under_way_ >= window_)
            return;
        peer::vpn_data_t data;
        if (!device_.read(data.packet))
            return fail(vpn_news_t::broken_device);
        if (data.packet.is_empty())
            break;
        if (!is_between(data.packet, own_, other_)) // the system tries IPv6, too
            continue;
        data.number = next_number_++;
        line_.tell_peer(data);
        ++under_way_;
        sent_ += data.packet.size();
        tell_traffic();
    }
    device_.request_readable();
}

void vpn_t::on_data(const peer::vpn_data_t& data) {
    if (state_ == state_t::off)
        return;
    if (state_ == state_t::running && is_between(data.packet, other_, own_)) {
        device_.write(data.packet); // one that the system drops is lost, as on any line
        received_ += data.packet.size();
        tell_traffic();
    }
    ++owed_credits_; // for the others, too: they are under way no more
    send_credits();
}

// A peer who sends on, and reads nothing, doesn't fill this side's memory.
void vpn_t::send_credits() {
    for (; owed_credits_ > 0 && line_.has_room(control_channel); --owed_credits_)
        tell(vpn_control_t::credit);
}

void vpn_t::on_line_changed() {
    send_credits();
    if (waits_for_line_)
        send_packets();
    tell_traffic(); // it comes here each second, also when no packet follows the last ones
}

void vpn_t::tell_traffic() {
    const auto now = std::chrono::steady_clock::now();
    if (!is_viewer() || state_ != state_t::running || sent_ + received_ == 0 ||
        now - last_news_ < news_interval)
        return;
    last_news_ = now;
    vpn_news_t news;
    news.kind = vpn_news_t::traffic;
    news.sent = std::exchange(sent_, 0);
    news.received = std::exchange(received_, 0);
    line_.tell_local(news);
}

} // namespace

bool vpn_is_possible(service_process_t& process) {
    return process.is_system_wide() && tun_device_t::is_available() &&
           process.settings().is_on("kl.features.vpn");
}

service_feature_maker_t vpn() {
    return [all = std::make_shared<vpn_t::all_t>()](service_line_t& line) {
        return std::make_unique<vpn_t>(line, vpn_is_possible(line.process()), all);
    };
}

} // namespace app
