#include "link/direct_route.h"

#include "link/lines.h"
#include "link/open_line.h"

namespace vorlix {

direct_route_t::direct_route_t(lines_t& lines, open_t open)
    : packet_client_t(lines.receivers, other_end_t::computer, "direct_route"), lines_(lines),
      open_(std::move(open)) {}

void direct_route_t::run() {
    ref_ptr<packet_stream_t> stream;
    if (const result_t result = open_(stream); !result.is_success())
        return on_closed(result, true);
    (void)serve(make_line(std::exchange(stream, nullptr)));
}

result_t direct_route_t::call(uint16_t own_number, uint16_t& tag) {
    const auto request = make_ref<punch_request_t>();
    request->tag = own_number;
    ref_ptr<punch_response_t> response;
    const result_t result = request_wait(request, response);
    if (result.is_success())
        tag = response->tag;
    return result;
}

void direct_route_t::answer(uint32_t request, result_t result, uint16_t own_number) {
    punch_response_t response;
    response.value = request;
    response.result = result;
    response.tag = own_number;
    (void)send_packet(response);
}

bool direct_route_t::on_message(const fiber::msg_t& message) {
    const packet_channel_t& channel = *line().channel;
    if (const auto request = record_cast<punch_request_t>(message, channel)) {
        const result_t result = lines_.add_call(*this, request->value, request->tag);
        if (!result.is_success())
            answer(request->value, result);
        return true;
    }
    if (const auto end = record_cast<word_packet_t>(message, channel)) {
        (void)tell_receiver<vconn_close_msg_t>(end->tag, 0, result_t(result_closed));
        return true;
    }
    // What a race has left behind.
    return record_cast<bare_packet_t>(message, channel) || msg_cast<fiber::quit_info_msg_t>(message);
}

} // namespace vorlix
