#include "relay.h"

#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

#include "base/errors/exception.h"
#include "base/system/clocks.h"
#include "base/system/platform.h"
#include "base/text/format.h"
#include "subject.h"

namespace relay_server {

namespace {

constexpr uint32_t turn_size = 256 << 10; // that one computer may send before the others have their turn
constexpr uint32_t patience_ms = 15000;   // for a greeting, and for the end of a connection
constexpr uint32_t call_ms = 50000;       // callers wait for 57.5 s
constexpr uint32_t max_addresses = 100;
constexpr uint32_t max_calls = 10000;

constexpr uint8_t attachment_type = 255;

constexpr uint16_t is_main = 1; // in the hello's flags

constexpr uint32_t relay_flags =
    punch_response_t::is_scam | punch_response_t::has_first_time | punch_response_t::has_second_time;

sockaddr_in socket_address(const endpoint_t& endpoint) {
    sockaddr_in made{};
    made.sin_family = AF_INET;
    made.sin_addr.s_addr = htonl(endpoint.ipv4().value());
    made.sin_port = htons(endpoint.first_port());
    return made;
}

template <class Packet>
void reply(Packet& packet, uint32_t request, result_t result) {
    packet.value = request;
    packet.result = result;
}

} // namespace

void place_t::on_events(uint32_t /*events*/) {
    relay.accept(*this);
}

void client_t::on_events(uint32_t events) {
    line.on_events(events);
    relay.queue(*this);
}

relay_t::relay_t(loop_t& loop, const string_t& folder, SSL_CTX* tls, string_t network_id)
    : loop_(loop), tls_(tls), folder_(folder), network_id_(std::move(network_id)), computers_(folder),
      shelf_(folder) {
    vorlix_channel_register_packets(records_);
    offer_.min_version = 2;
    offer_.max_version = 3;
    subjects_ = subject_t::make_all(*this);
}

relay_t::~relay_t() = default;

endpoint_t relay_t::listen(const endpoint_t& address) {
    fd_handle_t listener(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    sockaddr_in own = socket_address(address);
    socklen_t size = sizeof(own);
    auto* const any = reinterpret_cast<sockaddr*>(&own);
    const int on = 1;
    if (setsockopt(listener.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) != 0 ||
        bind(listener.fd(), any, size) != 0 || ::listen(listener.fd(), SOMAXCONN) != 0 ||
        getsockname(listener.fd(), any, &size) != 0)
        throw unix_exception_t(errno, address.to_string());
    const endpoint_t real(address.ipv4(), ntohs(own.sin_port));
    places_.push_back(std::make_unique<place_t>(*this, std::move(listener), real));
    loop_.watch(places_.back()->socket.fd(), EPOLLIN | EPOLLET, *places_.back());
    return real;
}

void relay_t::accept(const place_t& place) {
    for (;;) {
        fd_handle_t socket(accept4(place.socket.fd(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
        if (!socket.is_valid()) {
            if (errno == EINTR || errno == ECONNABORTED)
                continue;
            if (errno != EAGAIN) // there are too many: later, some may be gone
                loop_.after(100, [&] { accept(place); });
            return;
        }
        const auto fault = faults_.find(at_connect);
        if (fault != faults_.end() && fault->second.kind != fault_t::kind_t::nothing)
            continue;
        const uint64_t number = ++last_number_;
        const auto client = std::make_shared<client_t>(*this, place, number, std::move(socket), tls_);
        clients_.emplace(number, client);
        loop_.watch(client->line.fd(), EPOLLIN | EPOLLOUT | EPOLLRDHUP | EPOLLET, *client);
        if (fault != faults_.end())
            client->state = client_t::state_t::silent;
        loop_.after(patience_ms, [this, number] {
            client_t* const late = find(number);
            if (late &&
                (late->state == client_t::state_t::handshake || late->state == client_t::state_t::hello))
                drop(*late);
        });
    }
}

client_t* relay_t::find(uint64_t number) {
    const auto found = clients_.find(number);
    return found == clients_.end() ? nullptr : found->second.get();
}

client_t* relay_t::main_connection(uint32_t id) {
    const auto found = online_.find(id);
    return found == online_.end() ? nullptr : found->second;
}

array_t<client_t*> relay_t::wakers(const computer_t& computer) {
    array_t<client_t*> found;
    for (const auto& [id, client] : online_) {
        if (id != computer.id && computer.can_be_woken_by(*computers_.find(id)))
            found.push(client);
    }
    return found;
}

void relay_t::add_service(uint8_t request_type, service_t service) {
    if (!services_.try_emplace(request_type, std::move(service)).second)
        throw exception_t(string_format("Two subjects answer packets of type %u.", uint32_t{request_type}));
}

void relay_t::queue(client_t& client) {
    if (std::exchange(client.is_queued, true))
        return;
    if (queue_.empty())
        loop_.after(0, [this] { serve_queued(); });
    queue_.push_back(client.number);
}

void relay_t::serve_queued() {
    for (const uint64_t number : std::exchange(queue_, {})) {
        if (client_t* const client = find(number)) {
            client->is_queued = false;
            serve(*client);
        }
    }
}

void relay_t::serve(client_t& client) {
    using enum client_t::state_t;
    line_t& line = client.line;
    if (client.state == handshake && line.shake_hands()) {
        client.state = hello;
        client.fingerprint = line.fingerprint();
        answer(client, version_offer_packet_t::packet_info.type, offer_);
    }
    const auto is_talking = [&] {
        return client.state != handshake && client.state != silent && client.state != gone;
    };

    bool is_waiting = false;
    for (uint32_t taken = 0; is_talking() && !is_waiting;) {
        if (const auto frame = line.frame()) {
            is_waiting = !take_frame(client, *frame);
            taken += static_cast<uint32_t>(frame->size());
            if (!is_waiting)
                line.drop_frame();
        } else if (taken >= turn_size) {
            queue(client);
            break;
        } else if (!line.receive()) {
            break;
        }
    }
    if (client.state == silent && line.has_been_left())
        drop(client);
    if (client.state == silent || client.state == gone)
        return;

    line.flush();
    if (line.unsent() < line_t::enough / 2) {
        for (const uint64_t number : std::exchange(client.waiting, {})) {
            if (client_t* const other = find(number))
                queue(*other);
        }
    }
    if (client.state == finishing && line.unsent() == 0) {
        client.state = finished;
        line.finish();
    }
    if (line.is_over() && !is_waiting)
        drop(client);
}

bool relay_t::must_wait(client_t& sender, client_t& receiver, uint32_t limit) {
    if (receiver.line.unsent() < limit)
        return false;
    auto& waiting = receiver.waiting;
    if (std::find(waiting.begin(), waiting.end(), sender.number) == waiting.end())
        waiting.push_back(sender.number);
    return true;
}

bool relay_t::take_frame(client_t& client, std::span<const uint8_t> frame) {
    if (client.state == client_t::state_t::finishing || client.state == client_t::state_t::finished)
        return true;
    byte_reader_be_t reader(frame);
    uint16_t tag = 0;
    reader.read_u16(tag);
    if (tag != 0) {
        const auto session = client.sessions.find(tag);
        if (session == client.sessions.end()) // it has ended, which the client may not know yet
            return true;
        client_t& other = *session->second.other;
        if (must_wait(client, other, line_t::enough))
            return false;
        other.line.send(session->second.tag, frame.subspan(sizeof(tag)));
        queue(other);
        return true;
    }

    if (must_wait(client, client, 2 * line_t::enough)) // it asks, and doesn't read the answers
        return false;
    client.token.reset();
    if (reader.peek_u8() == attachment_type) {
        uint8_t type = 0;
        uint64_t flags = 0;
        reader.read_u8(type);
        reader.read_u8(type);
        reader.read_u64(flags);
        if (flags & 1)
            reader.read_blob(client.token);
        reader.read_u16(tag);
    }
    ref_ptr<packet_t> packet;
    try {
        packet = records_.read(reader);
    } catch (const exception_t&) { // a class refuses what it reads
    }
    const bool is_hello = packet && packet->is<hello_packet_t>();
    if (packet && reader.remaining() == 0 && is_hello == (client.state == client_t::state_t::hello))
        return take_packet(client, *packet);
    dismiss(client, {vorlix_decode_error});
    return true;
}

bool relay_t::take_packet(client_t& client, const packet_t& packet) {
    heard_.set(packet.type());
    const auto fault = faults_.find(packet.type());
    const bool is_refused = fault != faults_.end() && fault->second.kind == fault_t::kind_t::refuse;
    switch (packet.type()) {
    case 1:
        if (is_refused)
            dismiss(client, fault->second.refusal);
        else
            greet(client, static_cast<const hello_packet_t&>(packet));
        return true;
    case 8: {
        if (!is_refused)
            return call(client, static_cast<const punch_request_t&>(packet));
        punch_response_t failure;
        reply(failure, packet.value, fault->second.refusal.status);
        send(client, failure);
        return true;
    }
    case 11:
        take_call(client, static_cast<const punch_offer_response_t&>(packet));
        return true;
    case 13:
        end_session(client, static_cast<const word_packet_t&>(packet).tag, vorlix_closed);
        return true;
    case 17: {
        const auto& question = static_cast<const echo_packet_t&>(packet);
        if ((question.flags & (echo_packet_t::is_question | echo_packet_t::is_unanswered)) ==
            echo_packet_t::is_question) {
            echo_packet_t echo;
            echo.value = question.value;
            echo.flags = question.flags ^ (echo_packet_t::is_question | echo_packet_t::is_answer);
            echo.data = question.data;
            answer(client, packet.type(), echo);
        }
        return true;
    }
    default:
        serve_request(client, packet, is_refused ? &fault->second.refusal : nullptr);
        return true;
    }
}

void relay_t::serve_request(client_t& client, const packet_t& request, const refusal_t* refusal) {
    const auto service = services_.find(request.type());
    if (service == services_.end()) // 15, 16 and 41, which only tell something
        return log_write_l6(log_source_t("relay"), "%u tells something: %u", client.id, request.type());
    const auto response = service->second.make_answer();
    response->value = request.value;
    if (refusal) {
        response->result = refusal->status;
        return send(client, *response);
    }
    if (const auto result = service->second.serve(client, request, *response)) {
        response->result = *result;
        answer(client, request.type(), *response);
    }
}

void relay_t::dismiss(client_t& client, const refusal_t& refusal) {
    login_result_packet_t packet;
    packet.result = refusal.status;
    if (refusal.is_final)
        packet.flags = login_result_packet_t::is_final;
    packet.relays = refusal.relays;
    send(client, packet);
    leave(client);
    client.state = client_t::state_t::finishing; // closed at once, the line could lose the packet
    loop_.after(patience_ms, [this, number = client.number] {
        if (client_t* const late = find(number))
            drop(*late);
    });
}

void relay_t::drop(client_t& client) {
    if (std::exchange(client.state, client_t::state_t::gone) == client_t::state_t::gone)
        return;
    leave(client);
    for (const uint64_t number : client.waiting) {
        if (client_t* const other = find(number))
            queue(*other);
    }
    const auto owner = clients_.extract(client.number).mapped();
    loop_.after(0, [owner] {}); // the caller may still use it
}

void relay_t::leave(client_t& client) {
    if (main_connection(client.id) == &client)
        online_.erase(client.id);
    while (!client.sessions.empty())
        end_session(client, client.sessions.begin()->first, vorlix_network_error);
    std::erase_if(calls_, [&](const auto& call) { return call.second.caller == client.number; });
    std::vector<uint32_t> unanswered;
    for (const auto& [number, call] : calls_) {
        if (call.called == client.number)
            unanswered.push_back(number);
    }
    for (const uint32_t number : unanswered) // which a fault may answer with the end of somebody else
        fail_call(number, vorlix_client_offline);
    for (const auto& subject : subjects_)
        subject->forget(client);
}

void relay_t::send(client_t& client, const packet_t& packet) {
    byte_fifo_t record;
    byte_writer_be_t writer(record);
    prot_write_typed(packet, writer);
    send_record(client, record.unread());
}

void relay_t::send_record(client_t& client, std::span<const uint8_t> record) {
    const bool is_ending =
        client.state == client_t::state_t::finishing || client.state == client_t::state_t::finished;
    if (is_ending || record.size() > line_t::longest) // lists are cut before, so that's for safety
        return;
    client.line.send(0, record);
    queue(client);
}

void relay_t::answer(client_t& client, uint32_t asked, const packet_t& packet) {
    using enum fault_t::kind_t;
    const auto found = faults_.find(asked);
    const fault_t fault = found == faults_.end() ? fault_t() : found->second;
    byte_fifo_t fifo;
    byte_writer_be_t writer(fifo);
    prot_write_typed(packet, writer);
    const blob_t record(fifo.unread());
    switch (fault.kind) {
    case none:
        return send_record(client, record);
    case refuse:
        return dismiss(client, fault.refusal);
    case nothing:
        return;
    case hangup:
        return drop(client);
    case late:
        return loop_.after(fault.delay_ms, [this, record, number = client.number] {
            if (client_t* const other = find(number))
                send_record(*other, record);
        });
    case twice:
        send_record(client, record);
        return send_record(client, record);
    case wrong: {
        u64_response_t other;
        other.value = packet.value;
        other.result = vorlix_success;
        return send(client, other);
    }
    case half:
        return send_record(client, record.slice(0, record.size() / 2));
    case cut: {
        byte_fifo_t frame;
        byte_writer_be_t frame_writer(frame);
        frame_writer.write_u16(static_cast<uint16_t>(2 + record.size()));
        frame_writer.write_u16(0);
        frame_writer.write_bytes(record.slice(0, record.size() / 2));
        client.line.send_plain(frame.unread());
        leave(client);
        client.state = client_t::state_t::finishing;
        return queue(client);
    }
    }
}

void relay_t::greet(client_t& client, const hello_packet_t& hello) {
    if (!offer_.allows(hello.version))
        return dismiss(client, {vorlix_invalid_ver});
    client.id = computers_.log_in(client.fingerprint, client.line.address());
    if (client.id == 0)
        return dismiss(client, {vorlix_internal_error});
    client.state = client_t::state_t::open;
    if (hello.flags & is_main) {
        if (client_t* const older = main_connection(client.id))
            dismiss(*older, {vorlix_conflict});
        online_[client.id] = &client;
    }

    server_hello_packet_t greeting; // with all parts, so that their readers are put to use
    greeting.flags = 0xFF;
    greeting.id = client.id;
    greeting.alias = computers_.find(client.id)->alias;
    greeting.relay_version = {1, 0, 0};
    peer_query_response_t offer;
    if (shelf_.read_version(offer))
        greeting.program_versions = {{platform_linux, offer.version}};
    greeting.relay = client.place.address.to_string();
    greeting.addresses = {{2, client.line.address().value(), client.line.port()}};
    greeting.network_id = network_id_;
    answer(client, hello.type(), greeting);
}

bool relay_t::call(client_t& client, const punch_request_t& request) {
    client_t* const called = main_connection(request.peer_id);
    result_t result;
    if (request.tag == 0 || client.sessions.contains(request.tag) ||
        request.addresses.count() > max_addresses)
        result = vorlix_decode_error;
    else if (request.peer_id == client.id)
        result = vorlix_connect_self;
    else if (!computers_.find(request.peer_id))
        result = vorlix_invalid_cid;
    else if (!called || &called->place != &client.place)
        result = vorlix_client_offline;
    else if (calls_.size() >= max_calls)
        result = vorlix_overload;
    else
        result = vorlix_success;
    if (result != vorlix_success) {
        punch_response_t failure;
        reply(failure, request.value, result);
        answer(client, request.type(), failure);
        return true;
    }
    if (must_wait(client, *called, line_t::enough))
        return false;

    const uint32_t flags = (request.flags & ~relay_flags) | session_flags_;
    if (calls_.empty())
        loop_.after(call_ms, [this] { end_old_calls(); });
    calls_[++last_call_] = {
        client.number, called->number, request.value, request.tag, flags, monotonic_ms() + call_ms};
    punch_offer_t offer;
    offer.value = last_call_;
    offer.flags = static_cast<uint8_t>(flags);
    offer.peer_id = client.id;
    offer.tag = request.tag;
    offer.addresses = request.addresses;
    offer.first_time = first_time_;
    offer.second_time = second_time_;
    send(*called, offer);
    return true;
}

void relay_t::take_call(client_t& client, const punch_offer_response_t& response) {
    const auto found = calls_.find(response.value);
    const bool is_known = found != calls_.end() && found->second.called == client.number;
    if (is_known && response.result != vorlix_success)
        return fail_call(found->first, response.result);
    client_t* const caller = is_known ? find(found->second.caller) : nullptr;
    if (!caller || caller->sessions.contains(found->second.tag)) // it has given up
        return tell_end(client, response.tag, vorlix_closed);
    if (response.tag == 0 || client.sessions.contains(response.tag) ||
        response.addresses.count() > max_addresses)
        return dismiss(client, {vorlix_decode_error});

    const call_t call = calls_.extract(found).mapped();
    client.sessions[response.tag] = {caller, call.tag};
    caller->sessions[call.tag] = {&client, response.tag};
    punch_response_t success;
    reply(success, call.request, vorlix_success);
    success.tag = response.tag;
    success.addresses = response.addresses;
    success.flags = call.flags;
    success.first_time = first_time_;
    success.second_time = second_time_;
    answer(*caller, punch_request_t::packet_info.type, success);
}

void relay_t::fail_call(uint32_t number, result_t result) {
    const auto found = calls_.extract(number);
    if (!found)
        return;
    const call_t& call = found.mapped();
    punch_response_t failure;
    reply(failure, call.request, result);
    if (client_t* const caller = find(call.caller))
        answer(*caller, punch_request_t::packet_info.type, failure);
}

void relay_t::end_old_calls() {
    const uint64_t now = monotonic_ms();
    while (!calls_.empty() && calls_.begin()->second.end_ms <= now)
        fail_call(calls_.begin()->first, vorlix_client_offline);
    if (!calls_.empty())
        loop_.after(static_cast<uint32_t>(calls_.begin()->second.end_ms - now), [this] { end_old_calls(); });
}

void relay_t::end_session(client_t& client, uint16_t tag, result_t reason) {
    const auto session = client.sessions.extract(tag);
    if (session) {
        const auto [other, other_tag] = session.mapped();
        other->sessions.erase(other_tag);
        return tell_end(*other, other_tag, reason);
    }
    std::erase_if(calls_, [&](const auto& call) {
        return call.second.caller == client.number && call.second.tag == tag;
    });
}

void relay_t::tell_end(client_t& client, uint16_t tag, result_t reason) {
    word_status_packet_t end;
    end.tag = tag;
    end.result = reason;
    send(client, end);
}

} // namespace relay_server
