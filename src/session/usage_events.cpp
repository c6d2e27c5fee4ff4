#include "session/usage_events.h"

#include "channels/chat.h"
#include "ipc/records.h"
#include "protocol/peer/channels.h"
#include "protocol/peer/session_command.h"
#include "session/records.h"
#include "tunnels/recording_records.h"
#include "tunnels/tunnel_records.h"
#include "tunnels/vpn_records.h"

namespace app {

namespace {

constexpr telemetry_event_kind_t session_event{3, 1}, module{3, 2};

struct row_t {
    bool (*is_it)(const packet_t& record);
    void (*note)(telemetry_event_queue_t& events, const packet_t& record);
};
template <class Record, void (*note)(telemetry_event_queue_t&, const Record&)>
constexpr row_t row = {[](const packet_t& record) { return record.is<Record>(); },
                       [](telemetry_event_queue_t& events, const packet_t& record) {
                           note(events, static_cast<const Record&>(record));
                       }};

void on_call(telemetry_event_queue_t& events, const ipc::session_request_t& call) {
    const auto is_for = [&](peer::session_channel_bit_t channel) {
        return peer::has_channel(call.channel_mask, channel);
    };
    if (is_for(peer::session_channel_bit_t::tramix)) // it is for the screen
        return;
    if (is_for(peer::session_channel_bit_t::filebrowser))
        events.post(module, "file_manager");
    if (is_for(peer::session_channel_bit_t::vpn))
        events.post(module, "vpn");
}

void on_chat(telemetry_event_queue_t& events, const peer::chat_t& /*line*/) {
    events.post_once(session_event, "chat");
}

void on_command(telemetry_event_queue_t& events, const peer::command_t& command) {
    const peer::session_command_t kind{command.command};
    if (kind == peer::session_command_t::audio)
        events.post_once(
            session_event, "audio", telemetry_payload_t(command.argument ? "enabled=1" : "enabled=0"));
    else if (kind == peer::session_command_t::lock_desk)
        events.post_once(session_event, "lock", telemetry_payload_t("lock=1"));
}

void on_notice(telemetry_event_queue_t& events, const local::notice_t& notice) {
    if (notice.kind == peer::notice_kind_t::switch_sides)
        events.post_once(session_event, "switch_sides");
}

void on_recording(telemetry_event_queue_t& events, const local::recording_order_t& order) {
    if (!order.is_new_stream) // else it only goes on
        events.post(
            session_event, "recording", telemetry_payload_t(order.is_on ? "state=start" : "state=stop"));
}

void on_tunnels(telemetry_event_queue_t& events, const local::tunnel_rules_t& rules) {
    telemetry_payload_t counts;
    counts.set("fwd_count", string_format("%u", rules.config.forward.count()));
    counts.set("bwd_count", string_format("%u", rules.config.backward.count()));
    events.post_once(session_event, "tcp_tunnel", counts);
}

void on_vpn(telemetry_event_queue_t& events, const local::vpn_command_t& command) {
    if (command.kind != local::vpn_command_t::stop)
        events.post(session_event,
                    "vpn",
                    telemetry_payload_t(command.kind == local::vpn_command_t::start_fixed ? "conf=manconf"
                                                                                          : "conf=autoconf"));
}

constexpr row_t rows[] = {row<ipc::session_request_t, on_call>,
                          row<peer::chat_t, on_chat>,
                          row<peer::command_t, on_command>,
                          row<local::notice_t, on_notice>,
                          row<local::recording_order_t, on_recording>,
                          row<local::tunnel_rules_t, on_tunnels>,
                          row<local::vpn_command_t, on_vpn>};

} // namespace

void note_usage(telemetry_event_queue_t& events, const packet_t& record) {
    for (const row_t& row : rows) {
        if (events.is_enabled && row.is_it(record))
            row.note(events, record);
    }
}

void note_waking(telemetry_event_queue_t& events) {
    events.post(session_event, "wol");
}

void note_pointer_followed(telemetry_event_queue_t& events, bool is_on) {
    events.post(
        session_event, "follow_rem_mouse", telemetry_payload_t(is_on ? "state=enabled" : "state=disabled"));
}

void note_settings(telemetry_event_queue_t& events, const used_session_t& session) {
    telemetry_payload_t settings;
    const auto set = [&](const char* key, uint32_t value) { settings.set(key, string_format("%u", value)); };
    set("featflag", session.wanted_channels);
    set("quality", session.quality);
    if (session.is_lossless)
        settings.set("qmode", "lossless");
    if (session.is_adaptive)
        settings.set("qmode", "adaptive");
    set("conflag", session.channels);
    set("contype", !session.is_direct ? 0 : *session.is_direct ? 2 : 1);
    events.post_once(session_event, "session_settings", settings);
}

} // namespace app
