/*
 * Checks which events a viewer's session posts, and that it posts none while telemetry is off. A
 * listener takes the place of the queue's sender and writes the events down as text; the same
 * actions then run twice through a feature of the session, first with the queue off and then with
 * it on. A call for files goes to note_usage() directly, and the end of the session has to bring
 * its summary.
 */
#include "session/viewer/usage_events.h"

#include "channels/chat.h"
#include "protocol/peer/session_command.h"
#include "recordings/recording_records.h"
#include "session/records.h"
#include "session/viewer/test_viewer_session.h"
#include "tunnels/tunnel_records.h"
#include "tunnels/vpn_records.h"

namespace app {
namespace {

// Hears the events of this process once it is switched on, as nobody does outside of tests.
class test_listener_t final : public packet_sender_t {
public:
    // Sets the sender but leaves is_enabled alone, so that the test can first show that nothing
    // comes while it is off.
    test_listener_t() { runner_telemetry_queue().sender = this; }
    // The queue belongs to the whole process and outlives this object. It is switched off and
    // loses the pointer here, so that later events don't go to a listener that is gone.
    ~test_listener_t() override {
        runner_telemetry_queue().is_enabled = false;
        runner_telemetry_queue().sender = nullptr;
    }
    void send(const packet_t& record) override {
        const auto& event = static_cast<const ipc::telemetry_event_t&>(record);
        string_t payload = event.payload;
        // Line breaks in the payload become spaces, so that each event stays one line of the text.
        payload.replace_char('\n', ' ');
        const std::lock_guard guard(mutex_);
        heard_ += string_format("%u.%u %S %S\n", event.category, event.subcategory, event.name, payload);
    }
    uint32_t pending_output() const override { return 0; }
    void add_handler(record_handler_t /*handler*/) override {}
    void remove_handler(uint8_t /*type*/) override {}

    string_t heard() {
        const std::lock_guard guard(mutex_);
        return heard_;
    }

private:
    std::mutex mutex_; // guards the text
    string_t heard_;
};

// Does by itself what the viewer's features do.
struct busy_feature_t final : session_feature_t {
    // Keeps the session that it is given, so that the test can send through it just as a feature
    // would.
    explicit busy_feature_t(feature_session_t& its_session) : session(its_session) {}
    feature_session_t& session;
};
class usage_events : public viewer_test_t {
protected:
    usage_events() : viewer_test_t({feature<busy_feature_t>()}) {}
};

TEST_F(usage_events, tell_what_a_viewer_does_where_they_are_switched_on) {
    // A local of the test, so it is gone before the fixture ends the session.
    test_listener_t listener;
    host->let_in(peer::own_version_record(), {permission_id_t::input});
    ASSERT_TRUE(window.hears("state 4"));
    const auto do_all = [&](session_t& viewer) {
        feature_session_t& session = viewer.find<busy_feature_t>()->session;
        session.send(peer::chat_t());
        session.command(peer::session_command_t::audio, 0);
        session.command(peer::session_command_t::lock_desk, 1);
        local::tunnel_rules_t tunnels;
        // The numbers differ so that the expected text shows if the two directions are mixed up.
        tunnels.config.forward.resize(3);
        tunnels.config.backward.resize(1);
        session.tell_service(tunnels);
        local::recording_order_t recording;
        recording.is_on = true;
        session.tell_service(recording);
        // The same order again, now for a new stream: no second "recording" may come of it.
        recording.is_new_stream = true; // it only goes on
        session.tell_service(recording);
        local::vpn_command_t vpn;
        vpn.kind = local::vpn_command_t::start_fixed;
        session.tell_service(vpn);
        // Sent as well, to show that a stop makes no event.
        vpn.kind = local::vpn_command_t::stop;
        session.tell_service(vpn);
    };
    with_session(do_all);
    // What was done while it was off is not made up for later either: the text below has each
    // event once, from the second round.
    EXPECT_EQ(listener.heard(), "");
    runner_telemetry_queue().is_enabled = true;
    with_session(do_all);
    // Eight records are sent and six heard, as the new stream and the VPN's stop are left out. The
    // counts come in the order of their keys, "bwd_count" first, though on_tunnels() sets them the
    // other way round.
    EXPECT_EQ(listener.heard(),
              "3.1 chat {}\n"
              "3.1 audio { \"enabled\":\"0\" }\n"
              "3.1 lock { \"lock\":\"1\" }\n"
              "3.1 tcp_tunnel { \"bwd_count\":\"1\", \"fwd_count\":\"3\" }\n"
              "3.1 recording { \"state\":\"start\" }\n"
              "3.1 vpn { \"conf\":\"manconf\" }\n");

    ipc::session_request_t files;
    // Files without the screen: on_call() posts this under the module's category, hence "3.2" here
    // and "3.1" above.
    files.channel_mask = 2;
    note_usage(files);
    EXPECT_TRUE(listener.heard().ends_with("3.2 file_manager {}\n"));
    host->tell(local::end_t(tramix_user_close));
    // The end travels over the link to the session first, so the event takes a moment to come.
    EXPECT_TRUE(eventually([&] { return listener.heard().find("session_settings") != string_t::not_found; }));
}

} // namespace
} // namespace app
