#include "session/usage_events.h"

#include <gtest/gtest.h>

#include "channels/chat.h"
#include "ipc/records.h"
#include "protocol/peer/session_command.h"
#include "session/records.h"
#include "tunnels/recording_records.h"
#include "tunnels/tunnel_records.h"
#include "tunnels/vpn_records.h"

namespace app {
namespace {

class test_sender_t final : public packet_sender_t {
public:
    void send(const packet_t& record) override {
        const auto& event = static_cast<const ipc::telemetry_event_t&>(record);
        string_t payload = event.payload;
        payload.replace_char('\n', ' ');
        sent += string_format("%u.%u %S %S\n", event.category, event.subcategory, event.name, payload);
    }
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t /*handler*/) override {}
    void remove_handler(uint8_t /*type*/) override {}
    string_t sent;
};

TEST(usage_events, tell_what_a_viewer_does) {
    test_sender_t sender;
    telemetry_event_queue_t events;
    events.sender = &sender;

    ipc::session_request_t screen, files, vpn;
    screen.channel_mask = 125;
    files.channel_mask = 2;
    vpn.channel_mask = 200;
    const auto command = [](session_command_t kind, int32_t argument) {
        const auto made = make_ref<peer::command_t>();
        made->command = static_cast<uint8_t>(kind);
        made->argument = argument;
        return made;
    };
    local::tunnel_rules_t tunnels;
    tunnels.config.forward.resize(3);
    tunnels.config.backward.resize(1);
    local::vpn_command_t start, stop;
    start.kind = local::vpn_command_t::start_fixed;
    stop.kind = local::vpn_command_t::stop;
    local::recording_order_t recording, goes_on;
    recording.is_on = goes_on.is_on = goes_on.is_new_stream = true;
    const auto sound = command(session_command_t::audio, 0), lock = command(session_command_t::lock_desk, 1);
    const auto say_all = [&] {
        const peer::chat_t line;
        for (const packet_t* const record : std::initializer_list<const packet_t*>{&screen,
                                                                                   &files,
                                                                                   &vpn,
                                                                                   &line,
                                                                                   sound.get(),
                                                                                   lock.get(),
                                                                                   &tunnels,
                                                                                   &recording,
                                                                                   &goes_on,
                                                                                   &start,
                                                                                   &stop})
            note_usage(events, *record);
        note_usage(events, local::notice_t(peer::notice_kind_t::switch_sides));
        note_usage(events, local::notice_t(peer::notice_kind_t::go_on));
        note_waking(events);
        note_pointer_followed(events, true);
        for (const bool is_direct : {true, false}) // only that of the first session
            note_settings(events,
                          {.wanted_channels = 125,
                           .channels = 61,
                           .quality = 2,
                           .is_lossless = true,
                           .is_adaptive = true,
                           .is_direct = is_direct});
    };
    say_all(); // nobody has switched it on
    EXPECT_EQ(sender.sent, "");
    events.is_enabled = true;
    say_all();
    EXPECT_EQ(sender.sent,
              "3.2 file_manager {}\n"
              "3.2 vpn {}\n"
              "3.1 chat {}\n"
              "3.1 audio { \"enabled\":\"0\" }\n"
              "3.1 lock { \"lock\":\"1\" }\n"
              "3.1 tcp_tunnel { \"bwd_count\":\"1\", \"fwd_count\":\"3\" }\n"
              "3.1 recording { \"state\":\"start\" }\n"
              "3.1 vpn { \"conf\":\"manconf\" }\n"
              "3.1 switch_sides {}\n"
              "3.1 wol {}\n"
              "3.1 follow_rem_mouse { \"state\":\"enabled\" }\n"
              "3.1 session_settings { \"conflag\":\"61\", \"contype\":\"2\", \"featflag\":\"125\", "
              "\"qmode\":\"lossless,adaptive\", \"quality\":\"2\" }\n");
}

} // namespace
} // namespace app
