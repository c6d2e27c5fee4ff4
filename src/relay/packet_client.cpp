#include "relay/packet_client.h"

#include <algorithm>
#include <utility>

#include "actor/scheduler.h"
#include "actor/wait.h"
#include "base/errors/call_logged.h"
#include "net/tcp_socket.h"
#include "relay/packets/connections.h"

namespace vorlix {

namespace {

constexpr uint32_t full_output = 256 << 10; // keeps a fast line busy, and others' requests wait no second
constexpr uint32_t max_answers = 1 << 20;   // for a computer that asks, and doesn't read them
constexpr int64_t max_unread = 1 << 20;
constexpr uint32_t echo_time = 10000; // ms, for the answer

// The requests to which the relay network wants the account's token.
bool takes_token(uint8_t type) {
    static constexpr uint8_t types[] = {1, 6, 8, 11, 15, 27, 35, 37, 47, 60, 62};
    return std::ranges::find(types, type) != std::end(types);
}

// Null without a connection.
const tcp_socket_t* socket_of(const packet_line_t& line) {
    return line.channel ? dynamic_cast<const tcp_socket_t*>(&line.channel->packet_stream()->base()) : nullptr;
}

// One end's address and port, as the system knows them.
endpoint_t endpoint_of(const packet_line_t& line,
                       bool (tcp_socket_t::*ask)(ip_address_t& address, uint16_t& port) const) {
    ip_address_t address;
    uint16_t port = 0;
    const tcp_socket_t* const socket = socket_of(line);
    if (!socket || !(socket->*ask)(address, port) || address.is_ipv6())
        return {};
    const auto bytes = address.bytes();
    return {ipv4_t(bytes[0], bytes[1], bytes[2], bytes[3]), port};
}

} // namespace

packet_client_t::packet_client_t(receivers_t& receivers, other_end_t other_end, const char* name)
    : log_(name), receivers_(receivers), other_end_(other_end),
      unread_(std::make_shared<unread_t>(unread_t{this})) {}

packet_client_t::~packet_client_t() {
    if (is_running())
        log_write_l1(log_, "deleted while it runs");
    unread_->client = nullptr;
    // Another object may get this address.
    receivers_.forget(*this);
    for (const auto& observer : observers_)
        observer->take_notices(*this);
}

void packet_client_t::start() {
    if (!is_running())
        fiber_ = fiber::fiber_create(*fiber::thread_scheduler_get(), [this] {
            if (!call_logged(log_, [this] { run(); }))
                on_closed(result_aborted, true); // or its users would wait
        });
}

void packet_client_t::stop() {
    if (const ref_ptr<fiber::fiber_t> fiber = fiber_)
        fiber->quit();
}

bool packet_client_t::is_running() const {
    return fiber_ && fiber_->state() != fiber::fiber_t::state_t::finished;
}

endpoint_t packet_client_t::local_endpoint() const {
    return endpoint_of(line_, &tcp_socket_t::local_address);
}

endpoint_t packet_client_t::remote_endpoint() const {
    return endpoint_of(line_, &tcp_socket_t::peer_address);
}

bool packet_client_t::is_silent() const {
    const tcp_socket_t* const socket = socket_of(line_);
    return socket && socket->is_silent();
}

void packet_client_t::add_observer(ref_ptr<fiber::fiber_t> fiber) {
    if (state_ == state_t::connected)
        fiber->post(make_ref<connect_msg_t>(this));
    else if (state_ == state_t::closed)
        fiber->post(make_ref<close_msg_t>(this, close_result_));
    std::erase_if(observers_, [](const auto& observer) {
        return observer->state() == fiber::fiber_t::state_t::finished;
    });
    observers_.push_back(std::move(fiber));
}

void packet_client_t::remove_observer(const fiber::fiber_t& fiber) {
    std::erase_if(observers_, [&](const auto& observer) { return observer == &fiber; });
}

template <class Notice, class... Args>
void packet_client_t::tell_observers(const Args&... args) {
    for (const auto& observer : observers_)
        observer->post(make_ref<Notice>(this, args...));
}

uint32_t packet_client_t::post_request(ref_ptr<packet_t> request, const blob_t& token) {
    const uint32_t id = next_id_ == 0 ? 1 : next_id_;
    next_id_ = id + 1;
    request->value = id;
    const ref_ptr<fiber::fiber_t> caller(&fiber::calling_fiber());
    result_t result = check_request(*request);
    if (result.is_success() && state_ != state_t::connected)
        result = check_length(*request, token);
    if (!result.is_success()) {
        caller->post(make_ref<request_error_msg_t>(this, id, result));
        return id;
    }
    requests_.push_back({id, caller, std::move(request), token});
    if (state_ == state_t::connected)
        send_requests();
    else
        log_write_l7(log_, "request %u waits for a connection", id);
    return id;
}

result_t packet_client_t::request_any(const ref_ptr<packet_t>& request, ref_ptr<packet_t>& response,
                                      deadline_t deadline, const blob_t& token) {
    if (state_ == state_t::closed)
        return close_result_;
    const uint32_t id = post_request(request, token);
    const auto got = fiber::fiber_wait_if(
        [&](const fiber::msg_t& message) {
            const auto* const success = msg_cast<request_success_msg_t>(message, *this);
            const auto* const error = msg_cast<request_error_msg_t>(message, *this);
            return (success && success->id == id) || (error && error->id == id);
        },
        deadline);
    if (!got.message) {
        drop_request(id);
        return got.timed_out ? result_timeout : result_quit;
    }
    if (const auto* const error = got.as<request_error_msg_t>())
        return error->result;
    response = got.as<request_success_msg_t>()->response;
    return static_cast<const response_packet_t&>(*response).result;
}

void packet_client_t::drop_request(uint32_t id) {
    std::erase_if(requests_, [&](const request_t& request) { return request.id == id; });
}

void packet_client_t::send_requests() {
    for (auto request = requests_.begin(); request != requests_.end();) {
        result_t result = result_success;
        if (!request->is_sent) {
            before_request(*request->packet);
            result = send_packet(*request->packet, request->token);
            request->is_sent = true;
        }
        if (result.is_success()) {
            ++request;
        } else {
            request->caller->post(make_ref<request_error_msg_t>(this, request->id, result));
            request = requests_.erase(request);
        }
    }
}

result_t packet_client_t::send_packet(const packet_t& packet, const blob_t& token) {
    if (state_ != state_t::connected)
        return result_closed;
    return line_.channel->send(0, packet, token_for(packet, token));
}

blob_t packet_client_t::token_for(const packet_t& packet, const blob_t& token) const {
    return other_end_ == other_end_t::relay && takes_token(packet.type()) ? token : blob_t();
}

result_t packet_client_t::check_length(const packet_t& packet, const blob_t& token) const {
    const uint32_t length = packet_channel_t::make_frame(0, packet, token_for(packet, token)).size();
    return length > packet_stream_t::max_size ? result_limit_exceeded : result_success;
}

result_t packet_client_t::send_blob(uint16_t number, std::span<const uint8_t> bytes) {
    return state_ == state_t::connected ? line_.channel->send_raw(number, bytes) : result_closed;
}

bool packet_client_t::is_full() const {
    return state_ == state_t::connected && line_.channel->packet_stream()->pending_output() >= full_output;
}

void packet_client_t::request_send() {
    if (state_ != state_t::connected)
        return;
    const ref_ptr<fiber::fiber_t> caller(&fiber::calling_fiber());
    if (std::ranges::find(senders_, caller) == senders_.end())
        senders_.push_back(caller);
    line_.channel->packet_stream()->request_writable();
}

void packet_client_t::hold_reading() {
    if (holders_++ == 0 && state_ == state_t::connected)
        line_.channel->packet_stream()->set_reading(false);
}

void packet_client_t::resume_reading() {
    if (--holders_ == 0 && state_ == state_t::connected)
        line_.channel->packet_stream()->set_reading(true);
}

void packet_client_t::unread_t::add(int64_t change) {
    bytes += change;
    const bool is_too_much = bytes >= (is_held ? max_unread / 2 : max_unread);
    if (!client || is_too_much == is_held)
        return;
    is_held = is_too_much;
    is_held ? client->hold_reading() : client->resume_reading();
}

result_t packet_client_t::serve(packet_line_t line) {
    line_ = std::move(line);
    useless_ = 0;
    line_.channel->packet_stream()->bind_current_loop();
    line_.channel->start();
    farewell_ = nullptr;
    on_connected();
    result_t result = result_success;
    while (result.is_success()) {
        const auto message = fiber::fiber_receive();
        if (!message) {
            on_closed(result_quit, false);
            return result_quit;
        }
        try {
            result = handle(*message);
        } catch (const std::exception& exception) {
            log_write_l4(log_, "a %s ends the connection: %s", message->type_name(), exception.what());
            result = result_protocol_error;
        }
    }
    log_write_l6(log_, "the connection has ended: %S", result.to_string());
    on_closed(result, is_final(result));
    return result;
}

void packet_client_t::hang_up(result_t result) {
    if (state_ == state_t::connected)
        post(make_ref<hang_up_msg_t>(this, result));
}

// Only a relay that has answered before is given up: others may not know the question.
void packet_client_t::watch_line(const ref_ptr<server_hello_packet_t>& greeting,
                                 const callable_t<uint32_t()>& pause_ms) {
    has_echoed_ = false;
    echo_packet_t question;
    question.flags = echo_packet_t::is_question;
    while (line_.greeting == greeting) {
        const packet_stream_t& packets = *line_.channel->packet_stream();
        const tcp_socket_t& socket = *socket_of(line_);
        const uint64_t received = socket.bytes_received();
        (void)send_packet(question);
        const uint32_t pause = pause_ms();
        if (!fiber::fiber_sleep(std::min(pause, echo_time)))
            return;
        if (line_.greeting != greeting)
            return;
        // The question may still wait behind a session's data. Whether those arrive, the system looks after.
        const bool has_arrived = packets.pending_output() == 0 && !socket.has_bytes_under_way();
        if (has_echoed_ && has_arrived && socket.bytes_received() == received)
            return hang_up(vorlix_keepalive_timeout);
        if (pause > echo_time && !fiber::fiber_sleep(pause - echo_time))
            return;
    }
}

void packet_client_t::post(ref_ptr<fiber::msg_t> message) {
    if (const ref_ptr<fiber::fiber_t> fiber = fiber_)
        fiber->post(std::move(message));
}

void packet_client_t::on_connected() {
    state_ = state_t::connected;
    tell_observers<connect_msg_t>();
    send_requests();
    if (holders_ == 0)
        line_.channel->packet_stream()->set_reading(true);
}

void packet_client_t::on_closed(result_t result, bool is_final) {
    state_ = is_final ? state_t::closed : state_t::disconnected;
    const packet_line_t old = std::exchange(line_, {}); // until the end: to let go of it may take time
    senders_.clear();
    if (fiber_)
        fiber_->take_notices(*this); // a hang_up() was for this line
    for (const request_t& request : std::exchange(requests_, {}))
        request.caller->post(make_ref<request_error_msg_t>(this, request.id, result));
    if (is_final) {
        close_result_ = result;
        tell_observers<close_msg_t>(result);
    } else {
        tell_observers<disconnect_msg_t>(result);
    }
}

void packet_client_t::on_reopened() {
    if (state_ == state_t::closed)
        state_ = state_t::disconnected;
}

result_t packet_client_t::handle(const fiber::msg_t& message) {
    const packet_channel_t& channel = *line_.channel;
    packet_stream_t& stream = *channel.packet_stream();
    if (other_end_ == other_end_t::computer && stream.pending_output() >= max_answers)
        return result_limit_exceeded; // sessions stop long before
    if (const auto* const data = msg_cast<blob_msg_t>(message, channel)) {
        if (!tell_receiver<recv_msg_t>(data->tag, data->bytes.size(), data->tag, data->bytes) && is_noted())
            log_write_l5(log_, "nobody receives the data for %u", data->tag);
        return result_success;
    }
    if (msg_cast<writable_msg_t>(message, stream)) {
        for (const auto& sender : std::exchange(senders_, {}))
            sender->post(make_ref<send_ntf_msg_t>(this));
        return result_success;
    }
    if (msg_cast<vorlix::close_msg_t>(message, stream))
        return result_closed;
    if (const auto* const error = msg_cast<error_msg_t>(message, stream))
        return error->result;
    if (const auto* const end = msg_cast<hang_up_msg_t>(message, *this))
        return end->result;
    if (const auto farewell = record_cast<login_result_packet_t>(message, channel)) {
        farewell_ = farewell;
        return farewell->result.is_success() ? result_closed : farewell->result;
    }
    if (const auto echo = record_cast<echo_packet_t>(message, channel)) {
        if ((echo->flags & (echo_packet_t::is_question | echo_packet_t::is_unanswered)) ==
            echo_packet_t::is_question) {
            echo->flags ^= echo_packet_t::is_question | echo_packet_t::is_answer;
            (void)send_packet(*echo);
        } else {
            has_echoed_ = true;
        }
        return result_success;
    }
    if (on_message(message))
        return result_success;
    const auto* const record = msg_cast<record_msg_t>(message, channel);
    if (record && record->record->value != 0 && dynamic_cast<const answer_packet_t*>(record->record.get()))
        on_response(record->record);
    else if (is_noted())
        log_write_l4(log_, "a %s is of no use here", message.type_name());
    return result_success;
}

void packet_client_t::on_response(const ref_ptr<packet_t>& response) {
    const auto found = std::ranges::find(requests_, response->value, &request_t::id);
    if (found == requests_.end()) {
        if (is_noted())
            log_write_l5(log_, "nobody waits for the answer to request %u", response->value);
        return;
    }
    found->caller->post(make_ref<request_success_msg_t>(this, found->id, response));
    requests_.erase(found);
}

} // namespace vorlix
