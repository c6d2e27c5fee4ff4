#include "services/client_events.h"

#include "base/system/version.h"
#include "base/text/utf8.h"

namespace app {

namespace {

enum : uint8_t { event_shown };
constexpr size_t max_waiting = 100; // any process can report some

string_t json_string(char_view_t text) {
    std::string escaped = "\"";
    for (size_t position = 0; position < text.size();) {
        const char32_t character = utf8_decode(text, position);
        if (character == '"' || character == '\\')
            escaped += '\\';
        if (character < ' ')
            escaped += string_format("\\u%04x", uint32_t{character}).view();
        else
            utf8_append(escaped, character);
    }
    return escaped + "\"";
}

} // namespace

string_t client_event_text(const ipc::client_event_t& event) {
    constexpr const char* names[] = {"evt_show", "evt_accept", "evt_decline"};
    string_t text = string_format("{\"client_event_type\":\"cet_msg_sys\",\"event\":\"%s\",\"channel\":%u,"
                                  "\"language\":%S,\"tracking_id\":%S,\"kl_version\":%S",
                                  event.event < std::size(names) ? names[event.event] : "[unknown]",
                                  event.channel,
                                  json_string(event.language),
                                  json_string(event.tracking_id),
                                  json_string(program_version().to_string()));
    if (event.event != event_shown)
        text += string_format(",\"ms_since_shown\":%u", event.ms_since_shown);
    return text + "}";
}

void client_event_reporter_t::report(vorlix::vorlix_client& relay, const ipc::client_event_t& event) {
    waiting_.push_back(client_event_text(event));
    if (waiting_.size() > max_waiting)
        waiting_.pop_front();
    send(relay);
}

void client_event_reporter_t::send(vorlix::vorlix_client& relay) {
    constexpr uint32_t of_messages = 2;
    for (; relay.state() == vorlix::vorlix_client::state_t::connected && !waiting_.empty();
         waiting_.pop_front()) {
        vorlix::client_event_packet_t packet;
        packet.kind = of_messages;
        packet.text = waiting_.front();
        log_write_l7(log_, "%S", packet.text);
        (void)relay.send_packet(packet);
    }
}

} // namespace app
