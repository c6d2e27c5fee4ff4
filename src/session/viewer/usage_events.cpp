/*
 * Turns what a viewer sends into telemetry events. note_usage() takes each record through a table
 * whose rows pair a test for one type with a function for it; that function decides whether there
 * is something to tell, and with which payload. note_settings() stands apart from the table and
 * sums up a whole session in one event. Both post to runner_telemetry_queue().
 */
#include "session/viewer/usage_events.h"

#include "channels/chat.h"
#include "ipc/records.h"
#include "protocol/peer/channels.h"
#include "protocol/peer/session_command.h"
#include "recordings/recording_records.h"
#include "session/records.h"
#include "tunnels/tunnel_records.h"
#include "tunnels/vpn_records.h"

namespace app {

namespace {

// `note` casts the record without a check, so it may be called only after `is_it` has said yes to
// the same record.
struct row_t {
    bool (*is_it)(const packet_t& record);
    void (*note)(telemetry_event_queue_t& events, const packet_t& record);
};
// The function is a template argument, not a captured value. So the lambdas capture nothing, turn
// into plain function pointers, and the table can be constexpr.
template <class Record, void (*note)(telemetry_event_queue_t&, const Record&)>
constexpr row_t row = {[](const packet_t& record) { return record.is<Record>(); },
                       [](telemetry_event_queue_t& events, const packet_t& record) {
                           note(events, static_cast<const Record&>(record));
                       }};

// One call may ask for several channels. With the screen's among them nothing is posted; without
// it, a call for files and the VPN posts two events.
void on_call(telemetry_event_queue_t& events, const ipc::session_request_t& call) {
    const auto is_for = [&](peer::session_channel_bit_t channel) {
        return peer::has_channel(call.channel_mask, channel);
    };
    if (is_for(peer::session_channel_bit_t::tramix)) // it is for the screen
        return;
    if (is_for(peer::session_channel_bit_t::filebrowser))
        events.post(telemetry_module, "file_manager");
    if (is_for(peer::session_channel_bit_t::vpn))
        events.post(telemetry_module, "vpn");
}

// Only the fact that there was a chat is told; the line itself is not read.
void on_chat(telemetry_event_queue_t& events, const peer::chat_t& /*line*/) {
    events.post_once(telemetry_feature, "chat");
}

// Of all commands only these two make an event; the others fall through. For the sound, any
// argument but 0 counts as "enabled=1".
void on_command(telemetry_event_queue_t& events, const peer::command_t& command) {
    const peer::session_command_t kind{command.command};
    if (kind == peer::session_command_t::audio)
        events.post_once(
            telemetry_feature, "audio", telemetry_payload_t(command.argument ? "enabled=1" : "enabled=0"));
    else if (kind == peer::session_command_t::lock_desk)
        events.post_once(telemetry_feature, "lock", telemetry_payload_t("lock=1"));
}

void on_notice(telemetry_event_queue_t& events, const local::notice_t& notice) {
    if (notice.kind == peer::notice_kind_t::switch_sides)
        events.post_once(telemetry_feature, "switch_sides");
}

// A recording that starts, goes on in two new streams and stops thus gives two events,
// "state=start" and "state=stop".
void on_recording(telemetry_event_queue_t& events, const local::recording_order_t& order) {
    if (!order.is_new_stream) // else it only goes on
        events.post(
            telemetry_feature, "recording", telemetry_payload_t(order.is_on ? "state=start" : "state=stop"));
}

// Only the numbers of the rules are told, not where they lead: three forward and one backward give
// fwd_count 3 and bwd_count 1.
void on_tunnels(telemetry_event_queue_t& events, const local::tunnel_rules_t& rules) {
    telemetry_payload_t counts;
    counts.set("fwd_count", string_format("%u", rules.config.forward.count()));
    counts.set("bwd_count", string_format("%u", rules.config.backward.count()));
    events.post_once(telemetry_feature, "tcp_tunnel", counts);
}

// A stop is not told. Of the other kinds, start_fixed is "manconf" and whatever else there is
// counts as "autoconf".
void on_vpn(telemetry_event_queue_t& events, const local::vpn_command_t& command) {
    if (command.kind != local::vpn_command_t::stop)
        events.post(telemetry_feature,
                    "vpn",
                    telemetry_payload_t(command.kind == local::vpn_command_t::start_fixed ? "conf=manconf"
                                                                                          : "conf=autoconf"));
}

// A further kind of record needs its function above and a row here; note_usage() itself stays as
// it is.
constexpr row_t rows[] = {row<ipc::session_request_t, on_call>,
                          row<peer::chat_t, on_chat>,
                          row<peer::command_t, on_command>,
                          row<local::notice_t, on_notice>,
                          row<local::recording_order_t, on_recording>,
                          row<local::tunnel_rules_t, on_tunnels>,
                          row<local::vpn_command_t, on_vpn>};

} // namespace

// is_enabled is looked at before the record, so while telemetry is off nothing is cast or posted.
// The loop doesn't end at a match.
void note_usage(const packet_t& record) {
    telemetry_event_queue_t& events = runner_telemetry_queue();
    for (const row_t& row : rows) {
        if (events.is_enabled && row.is_it(record))
            row.note(events, record);
    }
}

// `is_direct` has three answers: "contype" is 2 for a direct route, 1 for one that is not, and 0
// if the route was never known.
void note_settings(const peer_settings_t& settings, uint32_t wanted_channels, uint32_t channels,
                   std::optional<bool> is_direct) {
    telemetry_payload_t payload;
    const auto set = [&](const char* key, uint32_t value) { payload.set(key, string_format("%u", value)); };
    set("featflag", wanted_channels);
    set("quality", settings.quality_preset.get());
    // If the session was neither lossless nor adaptive, the payload has no "qmode" at all.
    if (settings.quality_lossless.get())
        payload.set("qmode", "lossless");
    if (settings.quality_adaptive.get())
        payload.set("qmode", "adaptive");
    set("conflag", channels);
    set("contype", !is_direct ? 0 : *is_direct ? 2 : 1);
    runner_telemetry_queue().post_once(telemetry_feature, "session_settings", payload);
}

} // namespace app
