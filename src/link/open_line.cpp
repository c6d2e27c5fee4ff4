#include "link/open_line.h"

#include <utility>
#include <vector>

#include "relay/handshake.h"
#include "relay/packets/all.h"

namespace vorlix {

namespace {

constexpr uint32_t step_time = 15000; // ms
constexpr uint32_t trial_time = 5000; // ms
constexpr uint32_t trial_size = 4000; // at least one packet of the full size among them
constexpr uint16_t version = 1;       // of the protocol between computers

const tls_stream_t* tls_of(const packet_stream_t& stream) {
    return dynamic_cast<const tls_stream_t*>(stream.layer(0));
}

} // namespace

result_t open_line(ref_ptr<tcp_socket_t> socket, const tls_credentials_t& credentials, bool is_server,
                   uint16_t& flags, ref_ptr<packet_stream_t>& stream, dispatcher_t* helper) {
    const auto tls = make_ref<tls_stream_t>(credentials);
    tls->set_base(std::move(socket));
    if (const result_t result = tls->start(!is_server, step_time, helper); !result.is_success())
        return result;
    if (tls->peer_certificate().is_empty())
        return result_invalid_state;

    const auto packets = make_ref<packet_stream_t>(tls);
    const auto channel = make_ref<packet_channel_t>(packets, false);
    vorlix_channel_register_packets(channel->records());
    uint16_t agreed = 0;
    const result_t result =
        is_server ? handshake_accept(*channel, {version, version}, agreed, flags, step_time)
                  : handshake_connect(*channel, {version, version}, agreed, flags, "", "", step_time);
    if (result.is_success()) {
        packets->unbind_loop();
        stream = packets;
    }
    return result;
}

result_t try_large_packets(const ref_ptr<packet_stream_t>& stream) {
    stream->bind_current_loop();
    const auto channel = make_ref<packet_channel_t>(stream, false);
    vorlix_channel_register_packets(channel->records());
    echo_packet_t question;
    question.flags = echo_packet_t::is_question;
    question.data = blob_t(std::vector<uint8_t>(trial_size));
    result_t result = channel->send(0, question);
    const deadline_t deadline(trial_time);
    for (bool is_answered = false, has_answered = false; !is_answered && result.is_success();) {
        ref_ptr<packet_t> packet;
        result = channel->receive_record(packet, deadline);
        const auto echo = packet_cast<echo_packet_t>(packet);
        is_answered = echo && echo->flags & echo_packet_t::is_answer;
        if (echo && !is_answered && !std::exchange(has_answered, true)) { // the other end tries it, too
            echo->flags = echo_packet_t::is_answer;
            result = channel->send(0, *echo);
        }
    }
    stream->unbind_loop();
    return result;
}

packet_line_t make_line(const ref_ptr<packet_stream_t>& stream) {
    stream->bind_current_loop();
    packet_line_t line{make_ref<packet_channel_t>(stream), version};
    vorlix_channel_register_packets(line.channel->records());
    return line;
}

blob_t peer_fingerprint(const packet_stream_t& stream) {
    const tls_stream_t* const tls = tls_of(stream);
    return tls ? tls->peer_certificate() : blob_t();
}

string_t cipher_text(const packet_stream_t& stream) {
    const tls_stream_t* const tls = tls_of(stream);
    return tls ? tls->cipher_text() : string_t();
}

} // namespace vorlix
