#include "link/connection_worker.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "actor/call_queue.h"
#include "actor/scheduler.h"
#include "actor/wait.h"
#include "base/net/host.h"
#include "link/open_line.h"

namespace vorlix {

namespace {

FIBER_MSG(room_wanted_msg_t);
FIBER_MSG(look_msg_t); // something has changed

enum block_t : uint8_t { data_block, marker_block, acknowledgement_block }; // the first byte of each frame

constexpr uint32_t max_unread = 1 << 20;        // then the sender has to wait
constexpr uint32_t enough_read = 64 << 10;      // before he may go on
constexpr uint32_t reader_time = 10000;         // ms: others share the line that isn't read
constexpr uint32_t acknowledgement_time = 5000; // ms
constexpr uint32_t rest_time = 5000;            // ms
constexpr uint32_t relay_time = 15000;          // ms, for this computer's own line
constexpr uint32_t heartbeat_interval = 20000;  // ms
constexpr size_t fingerprint_size = 20;

// Then the notice of that is on its way, behind what the line has brought last.
bool has_ended(const packet_client_t& line) {
    return line.state() != packet_client_t::state_t::connected;
}

bool is_in_own_subnet(ipv4_t address) {
    array_t<network_interface_t> interfaces;
    if (!network_interfaces_enumerate(interfaces))
        return false;
    return std::any_of(interfaces.begin(), interfaces.end(), [&](const network_interface_t& one) {
        const uint32_t mask = one.netmask.value();
        return mask != UINT32_MAX && (one.address.value() & mask) == (address.value() & mask);
    });
}

} // namespace

connection_worker_t::connection_worker_t(lines_t& lines, connection_t& owner)
    : lines_(lines), owner_(&owner) {}

void connection_worker_t::connect(const endpoint_t& who, bool only_through_relay, const blob_t& token) {
    start([=, this] {
        return who.is_network() ? call_directly(who) : call_by_relay(who, only_through_relay, token);
    });
}

void connection_worker_t::accept(uint32_t call) {
    start([=, this] { return answer(call); });
}

void connection_worker_t::start(callable_t<result_t()> set_up) {
    fiber_ = fiber::fiber_create(owner_->scheduler(),
                                 [self = ref_ptr(this), set_up = std::move(set_up)] { self->run(set_up); });
}

void connection_worker_t::run(const callable_t<result_t()>& set_up) {
    lines_.sessions.push_back(fiber_);
    result_t result = result_aborted; // unless an exception leaves it so
    fiber::call_guarded(log_, [&] {
        number_.emplace(lines_.receivers);
        result = set_up();
    });
    if (result.is_success() && owner_) {
        owner_->post_connect();
        go_on();
        serve();
    } else {
        end(result);
    }
    number_.reset();
    std::erase(lines_.sessions, fiber_);
    fiber_ = nullptr;
    lines_.leaving -= is_left_;
}

void connection_worker_t::serve() {
    for (fiber::timer_t* const timer : {&move_timer_, &reader_timer_, &rest_timer_, &heartbeat_})
        timer->bind();
    if (has_heartbeat_)
        beat();
    const auto is_done = [this] { return result_ ? !owner_ || is_end_told_ : !owner_ && rest_.is_empty(); };
    while (!is_done()) {
        const auto message = fiber::fiber_receive();
        if (!message) {
            end(result_quit);
            break;
        }
        bool is_handled = false;
        fiber::call_guarded(log_, [&] {
            handle(*message);
            is_handled = true;
        });
        if (!is_handled)
            end(result_aborted);
    }
    for (fiber::timer_t* const timer : {&move_timer_, &reader_timer_, &rest_timer_, &heartbeat_})
        timer->unbind();
    end(result_closed);
}

// Setting up

void connection_worker_t::observe(packet_client_t& line) const {
    line.add_observer(fiber_);
}

result_t connection_worker_t::wait_for(packet_client_t& line) const {
    const auto got = fiber::fiber_wait_for<packet_client_t::connect_msg_t,
                                           packet_client_t::disconnect_msg_t,
                                           packet_client_t::close_msg_t>(line);
    if (const auto* const failure = got.as<packet_client_t::close_msg_t>())
        return failure->result;
    if (const auto* const failure = got.as<packet_client_t::disconnect_msg_t>())
        return failure->result;
    return got.message ? result_success : result_quit;
}

result_t connection_worker_t::call_directly(const endpoint_t& who) {
    const auto line = lines_.is_open() ? lines_.to_address(who) : nullptr;
    if (!line)
        return result_invalid_state;
    direct_ = {line};
    observe(*line);
    result_t result = wait_for(*line);
    if (result.is_success())
        result = line->call(number_->number(), direct_.tag);
    return result.is_success() ? begin_directly() : result;
}

result_t connection_worker_t::call_by_relay(const endpoint_t& who, bool only_through_relay,
                                            const blob_t& token) {
    if (!who.is_set())
        return result_invalid_address;
    if (!lines_.is_open())
        return result_relay_offline;
    const auto client = lines_.client();
    connect_target_t target;
    const auto find = [&] {
        const result_t result = client->wait_for_line(relay_time);
        return result.is_success() ? client->resolve(who, target, token) : result;
    };
    result_t found = find();
    // That line was broken, which nobody had noticed yet.
    if (found.category == result_category_t::posix || found == vorlix_keepalive_timeout)
        found = find();
    if (!found.is_success())
        return found;
    log_write_l6(log_, "calls %S", target.to_string());
    take_identity(target);
    if (target.flags & connect_target_t::is_self)
        return call_own_computer(target);
    if (!(target.flags & connect_target_t::is_online))
        return target.flags & connect_target_t::is_wakeable ? result_client_offline_wakeable
                                                            : result_client_offline;

    if (!lines_.is_open()) // any more: others may end first, while the answer waits here
        return result_relay_offline;
    relay_route_ = lines_.to_relay(target.addresses);
    relay_ = {relay_route_->client(), number_->number()};
    observe(*relay_.line);
    if (const result_t result = wait_for(*relay_.line); !result.is_success())
        return result;

    const bool wants_direct = !only_through_relay && may_go_directly(target);
    const uint16_t port = wants_direct ? relay_route_->punched_port() : 0;
    const auto peer = wants_direct ? lines_.to_peer(target.fingerprint) : lines_t::peer_line_t();
    ref_ptr<punch_response_t> answer;
    const result_t result = relay_route_->call(target.id, number_->number(), wants_direct, token, answer);
    if (!result.is_success())
        return result;
    has_heartbeat_ = lines_.has_heartbeat();
    remote_.is_scam = answer->flags & punch_response_t::is_scam;
    remote_.session_number = answer->first_time;
    return begin_by_relay(peer, answer->tag, answer->addresses, port);
}

// The port may belong to somebody else by now.
result_t connection_worker_t::call_own_computer(const connect_target_t& target) {
    const uint16_t port = lines_.listen_port();
    const result_t result = call_directly(endpoint_t(ipv4_t(127, 0, 0, 1), port ? port : usual_port));
    return result.is_success() && remote_.fingerprint != target.fingerprint ? result_t(result_client_offline)
                                                                            : result;
}

result_t connection_worker_t::answer(uint32_t number) {
    const auto call = lines_.take_call(number);
    if (!call)
        return result_invalid_state;
    if (call->relay)
        return answer_by_relay(*call);
    direct_ = {call->direct, call->tag};
    observe(*direct_.line);
    if (const result_t result = wait_for(*direct_.line); !result.is_success())
        return result;
    call->direct->answer(call->request, vorlix_success, number_->number());
    return begin_directly();
}

result_t connection_worker_t::answer_by_relay(const lines_t::call_t& call) {
    const punch_offer_t& offer = *call.offer;
    relay_route_ = call.relay;
    connect_target_t target;
    result_t result = lines_.is_open()
                          ? lines_.client()->resolve({endpoint_kind_t::id, offer.peer_id}, target)
                          : result_t(result_relay_offline);
    if (result.is_success()) {
        observe(*relay_route_->client());
        result = wait_for(*relay_route_->client());
    }
    if (!result.is_success()) {
        call.refuse(vorlix_client_offline);
        return result;
    }
    relay_ = {relay_route_->client(), number_->number()};
    take_identity(target);
    remote_.is_scam = offer.flags & punch_offer_t::is_scam;
    remote_.session_number = offer.first_time;
    const bool wants_direct = offer.flags & punch_offer_t::wants_addresses && may_go_directly(target);
    const uint16_t port = wants_direct ? relay_route_->punched_port() : 0;
    const auto peer = wants_direct ? lines_.to_peer(target.fingerprint) : lines_t::peer_line_t();
    relay_route_->answer(offer, vorlix_success, number_->number(), wants_direct);
    return begin_by_relay(peer, offer.tag, offer.addresses, port);
}

bool connection_worker_t::may_go_directly(const connect_target_t& target) const {
    return lines_.may_go_directly() && target.fingerprint.size() == fingerprint_size;
}

void connection_worker_t::take_identity(const connect_target_t& target) {
    remote_.id = target.id;
    remote_.alias = target.alias;
    remote_.fingerprint = target.fingerprint;
    remote_.address = target.outside_address;
}

result_t connection_worker_t::begin_by_relay(const lines_t::peer_line_t& peer, uint16_t tag,
                                             const array_t<address_entry_t>& addresses, uint16_t port) {
    if (has_ended(*relay_.line))
        return result_closed;
    output_ = output_t::relay;
    remote_.way = remote_t::way_t::relay;
    remote_.cipher = cipher_text(*relay_.line->line().channel->packet_stream());
    if (peer.route) {
        direct_ = {peer.route, tag};
        observe(*direct_.line);
        peer.race->add_addresses(addresses, port);
    }
    return result_success;
}

result_t connection_worker_t::begin_directly() {
    if (has_ended(*direct_.line))
        return result_closed;
    has_marker_ = true;
    use_direct_line();
    return result_success;
}

void connection_worker_t::use_direct_line() {
    output_ = output_t::direct;
    const packet_stream_t& stream = *direct_.line->line().channel->packet_stream();
    remote_.way = remote_t::way_t::direct;
    remote_.cipher = cipher_text(stream);
    remote_.fingerprint = peer_fingerprint(stream);
    remote_.address = direct_.line->remote_endpoint();
    remote_.is_near = is_in_own_subnet(remote_.address.ipv4());
}

// Messages

void connection_worker_t::handle(const fiber::msg_t& message) {
    using line_t = packet_client_t;
    if (const auto* const data = msg_cast<line_t::recv_msg_t>(message))
        return on_data(*data);
    if (msg_cast<room_wanted_msg_t>(message)) {
        if (const route_t* const route = output())
            route->line->request_send();
        return;
    }
    if (msg_cast<look_msg_t>(message)) {
        if (!owner_ && !result_)
            rest_timer_.start(rest_time);
        return;
    }
    if (msg_cast<fiber::timer_t::expired_msg_t>(message, move_timer_))
        return relay_ ? stay_with_relay() : end(relay_result_);
    if (msg_cast<fiber::timer_t::expired_msg_t>(message, heartbeat_))
        return beat();
    if (msg_cast<fiber::timer_t::expired_msg_t>(message, rest_timer_))
        return end(result_timeout);
    if (msg_cast<fiber::timer_t::expired_msg_t>(message, reader_timer_)) {
        log_write_l4(log_, "%u bytes aren't read", input_.size());
        input_.consume(input_.size());
        end(result_timeout);
        return tell_end();
    }

    const auto* const notice = msg_cast<fiber::base_msg_t>(message);
    const bool is_direct = notice && direct_ && notice->sender == direct_.line.get();
    const bool is_relay = notice && relay_ && notice->sender == relay_.line.get();
    if (!is_direct && !is_relay)
        return;
    const auto on_lost = [&](result_t result) { is_direct ? on_direct_lost(result) : on_relay_lost(result); };
    if (msg_cast<line_t::send_ntf_msg_t>(message)) {
        go_on();
    } else if (msg_cast<line_t::connect_msg_t>(message)) {
        if (is_direct)
            on_direct_line();
    } else if (const auto* const lost = msg_cast<line_t::disconnect_msg_t>(message)) {
        on_lost(lost->result);
    } else if (const auto* const closed = msg_cast<line_t::close_msg_t>(message)) {
        on_lost(closed->result);
    } else if (const auto* const ended = msg_cast<vconn_close_msg_t>(message)) {
        if (is_relay)
            on_relay_lost(ended->result);
        else if (has_marker_)
            end(ended->result);
        else
            is_ended_directly_ = true;
    }
}

// Any computer can send to any number, so it depends on the line whether that is for this session.
void connection_worker_t::on_data(const packet_client_t::recv_msg_t& data) {
    const bool is_direct = direct_ && data.sender == direct_.line.get();
    const bool is_relay = relay_ && data.sender == relay_.line.get();
    if ((!is_direct && !is_relay) || data.bytes.is_empty())
        return;
    const auto bytes = data.bytes.bytes();
    if (bytes[0] == data_block && owner_) {
        if (is_relay) // perhaps after a marker, when the other end stays with the relay
            has_marker_ = false;
        input_.append(bytes.subspan(1));
        owner_->pump();
        if (input_.size() >= max_unread && !held_)
            hold(is_direct ? direct_.line : relay_.line);
    } else if (bytes[0] == marker_block && is_relay) {
        on_marker();
    } else if (bytes[0] == acknowledgement_block) {
        on_acknowledgement();
    }
}

// Bytes

const connection_worker_t::route_t* connection_worker_t::output() const {
    if (result_)
        return nullptr;
    return output_ == output_t::relay && relay_ ? &relay_ : output_ == output_t::direct ? &direct_ : nullptr;
}

uint32_t connection_worker_t::write(std::span<const uint8_t> bytes) {
    const uint32_t taken = send(bytes);
    if (!is_left_)
        return taken;
    rest_.append(bytes.subspan(taken));
    return static_cast<uint32_t>(bytes.size());
}

bool connection_worker_t::is_silent() const {
    const route_t* const route = output();
    return route && route->line->is_silent();
}

// As much as there is room for. The rest may come again later.
uint32_t connection_worker_t::send(std::span<const uint8_t> bytes) {
    const route_t* const route = output();
    if (!route)
        return 0;
    uint32_t sent = 0;
    std::vector<uint8_t> block;
    while (sent < bytes.size() && !route->line->is_full()) {
        const auto part =
            bytes.subspan(sent, std::min<size_t>(bytes.size() - sent, packet_client_t::max_data - 1));
        block.assign(1, data_block);
        block.insert(block.end(), part.begin(), part.end());
        if (!route->line->send_blob(route->tag, block).is_success())
            return sent; // the notice of its end is on its way
        sent += static_cast<uint32_t>(part.size());
    }
    if (sent < bytes.size())
        request_room();
    return sent;
}

void connection_worker_t::request_room() {
    if (fiber_ && !std::exchange(wants_room_, true))
        fiber_->post(make_ref<room_wanted_msg_t>());
}

void connection_worker_t::go_on() {
    wants_room_ = false;
    if (!owner_)
        return rest_.consume(send(rest_.unread()));
    owner_->flush();
    if (owner_->pending_output() == 0)
        owner_->post_send_ntf();
}

uint32_t connection_worker_t::read(std::span<uint8_t> buffer) {
    const auto count = std::min(static_cast<uint32_t>(buffer.size()), input_.size());
    std::copy_n(input_.unread().begin(), count, buffer.begin());
    input_.consume(count);
    if (held_ && input_.size() <= max_unread - enough_read)
        release();
    if (count == 0 && result_)
        tell_end();
    return count;
}

void connection_worker_t::hold(const ref_ptr<packet_client_t>& line) {
    held_ = line;
    held_->hold_reading();
    reader_timer_.start(reader_time);
}

void connection_worker_t::release() {
    if (const auto line = std::exchange(held_, nullptr)) {
        line->resume_reading();
        reader_timer_.cancel();
    }
}

// What the relay hears

void connection_worker_t::tell_relay(uint16_t flags, uint16_t reason) {
    if (!relay_)
        return;
    connection_flags_packet_t packet;
    packet.protocol_version = relay_.line->line().version;
    packet.tag = number_->number();
    packet.flags = flags;
    packet.reason = reason;
    (void)relay_.line->send_packet(packet);
}

// Relays may end a session that is silent.
void connection_worker_t::beat() {
    if (!relay_)
        return;
    word_pair_packet_t packet;
    packet.tag = number_->number();
    (void)relay_.line->send_packet(packet);
    heartbeat_.start(heartbeat_interval);
}

// The end

void connection_worker_t::let_go() {
    is_left_ = true;
    owner_->flush();
    owner_ = nullptr;
    if (!fiber_)
        return;
    if (output_ == output_t::none && !result_)
        fiber_->post(make_ref<fiber::quit_msg_t>()); // whatever it waits for
    else
        fiber_->post(make_ref<look_msg_t>());
    ++lines_.leaving;
}

// The owner first gets what has come before.
void connection_worker_t::end(result_t result) {
    if (result_)
        return;
    log_write_l6(log_, "ends: %S", result.to_string());
    result_ = result;
    rest_.consume(rest_.size());
    release();
    for (route_t* const route : {&direct_, &relay_}) {
        if (!*route)
            continue;
        word_packet_t last;
        last.tag = route->tag;
        if (output_ != output_t::none)
            (void)route->line->send_packet(last);
        route->line->remove_observer(*fiber_);
        *route = {};
    }
    relay_route_ = nullptr;
    if (owner_ && input_.is_empty())
        tell_end();
    else if (owner_)
        reader_timer_.start(reader_time);
}

void connection_worker_t::tell_end() {
    if (std::exchange(is_end_told_, true) || !owner_)
        return;
    owner_->post_close(*result_);
    if (fiber_)
        fiber_->post(make_ref<look_msg_t>());
}

// The move

void connection_worker_t::on_direct_line() {
    if (output_ != output_t::relay)
        return;
    log_write_l6(log_, "moves to a direct line");
    (void)relay_.line->send_blob(relay_.tag, std::array<uint8_t, 1>{marker_block});
    output_ = output_t::moving;
    move_timer_.start(acknowledgement_time);
    tell_relay(connection_flags_packet_t::is_direct);
    if (owes_acknowledgement_)
        acknowledge();
}

// Without a line there is no acknowledgement, and the other end stays with the relay when it sees that, too.
void connection_worker_t::on_marker() {
    if (!direct_)
        return;
    has_marker_ = true;
    if (direct_.line->state() == packet_client_t::state_t::connected)
        acknowledge();
    else
        owes_acknowledgement_ = true;
    if (is_ended_directly_)
        end(result_closed);
}

void connection_worker_t::acknowledge() {
    owes_acknowledgement_ = false;
    (void)direct_.line->send_blob(direct_.tag, std::array<uint8_t, 1>{acknowledgement_block});
}

void connection_worker_t::on_acknowledgement() {
    if (output_ == output_t::relay && direct_ && !has_ended(*direct_.line))
        return on_direct_line(); // it comes late, but the other end is there: once more
    if (output_ != output_t::moving || has_ended(*direct_.line))
        return;
    move_timer_.cancel();
    use_direct_line();
    log_write_l6(log_, "has moved");
    if (owner_)
        owner_->send<connection_t::reroute_msg_t>();
    go_on();
}

void connection_worker_t::on_relay_lost(result_t result) {
    relay_ = {};
    if (output_ == output_t::relay || !has_marker_)
        return end(result);
    if (output_ == output_t::moving) { // the acknowledgement may come directly
        relay_result_ = result;
        move_timer_.start(acknowledgement_time);
    }
}

void connection_worker_t::on_direct_lost(result_t result) {
    if (output_ == output_t::direct || !relay_)
        return end(result);
    log_write_l6(log_, "no direct line: %S", result.to_string());
    direct_ = {};
    has_marker_ = owes_acknowledgement_ = false;
    stay_with_relay();
}

void connection_worker_t::stay_with_relay() {
    move_timer_.cancel();
    output_ = output_t::relay;
    go_on();
}

} // namespace vorlix
