#include "link/relay_route.h"

#include "link/direct_route.h"
#include "link/lines.h"

namespace vorlix {

relay_route_t::relay_route_t(lines_t& lines, ref_ptr<packet_client_t> client, callable_t<bool()> is_proxied)
    : lines_(lines), client_(std::move(client)), is_proxied_(std::move(is_proxied)) {
    client_->set_user(this);
}

relay_route_t::~relay_route_t() {
    client_->set_user(nullptr);
}

result_t relay_route_t::call(uint32_t id, uint16_t own_number, bool wants_direct, const blob_t& token,
                             ref_ptr<punch_response_t>& answer) {
    const auto request = make_ref<punch_request_t>();
    request->flags = static_cast<uint8_t>((wants_direct ? punch_request_t::wants_addresses : 0) |
                                          (lines_.has_heartbeat() ? punch_request_t::has_heartbeat : 0));
    request->peer_id = id;
    request->tag = own_number;
    return client_->request_wait(request, answer, packet_client_t::request_time, token);
}

void relay_route_t::before_request(packet_t& request) {
    auto* const call = dynamic_cast<punch_request_t*>(&request);
    if (call && call->flags & punch_request_t::wants_addresses)
        call->addresses = own_addresses();
}

void relay_route_t::answer(const punch_offer_t& call, result_t result, uint16_t own_number,
                           bool wants_direct) {
    punch_offer_response_t response;
    response.value = call.value;
    response.result = result;
    response.tag = own_number;
    if (wants_direct)
        response.addresses = own_addresses();
    (void)client_->send_packet(response);
}

array_t<address_entry_t> relay_route_t::own_addresses() const {
    address_entry_t outside;
    if (const auto& greeting = client_->line().greeting; greeting && !is_proxied_()) {
        for (const address_entry_t& seen : greeting->addresses) {
            if (seen.kind == race_t::punched_address)
                outside = seen;
        }
    }
    return lines_.own_addresses(outside);
}

bool relay_route_t::on_message(const fiber::msg_t& message) {
    const packet_channel_t& channel = *client_->line().channel;
    if (const auto call = record_cast<punch_offer_t>(message, channel)) {
        if (const result_t result = lines_.add_call(*this, call); !result.is_success())
            answer(*call, result);
        return true;
    }
    if (const auto end = record_cast<word_status_packet_t>(message, channel)) {
        const result_t result = end->result == vorlix_closed ? result_t(result_closed) : end->result;
        if (const auto session = lines_.receivers.find(end->tag))
            session->post(make_ref<vconn_close_msg_t>(client_.get(), result));
        else
            log_write_l5(log_source_t("relay_route"), "session %u has ended already", end->tag);
        return true;
    }
    return false;
}

uint16_t relay_route_t::punched_port() {
    if (!lines_.may_listen() || is_proxied_() || client_->state() != packet_client_t::state_t::connected)
        return 0;
    const uint16_t port = client_->local_endpoint().first_port();
    if (port != 0 && port != port_) {
        auto& socket = dynamic_cast<tcp_socket_t&>(client_->line().channel->packet_stream()->base());
        socket.set_reuse(true);
        port_ = port;
        listener_ = std::make_unique<listener_t>(
            port, [this](ref_ptr<tcp_socket_t> accepted) { lines_.accept(std::move(accepted), true); });
    }
    return port;
}

void relay_route_t::close_port_unless(bool is_needed) {
    if (listener_ && (!is_needed || client_->local_endpoint().first_port() != port_)) {
        port_ = 0;
        const auto old = std::move(listener_); // which waits
    }
}

} // namespace vorlix
