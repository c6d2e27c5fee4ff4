#include "session/service/invitation_service.h"

#include <gtest/gtest.h>

#include "actor/test_run.h"
#include "base/system/clocks.h"
#include "protocol/record_bytes.h"
#include "relay/test_relay.h"
#include "session/service/test_session.h"

namespace app {
namespace {

using event_t = invitation_event_t;

// What one computer says to another about an invitation. The relay has passed it on then.
void tell(test_service_t& from, test_service_t& to, event_t event, const invitation_t& invitation) {
    invitation_packet_t packet;
    packet.data = invitation.token;
    packet.event = event;
    packet.number = invitation.expiry;
    const auto request = make_ref<vorlix::client_notification_packet_t>();
    request->receiver = to.node().client()->id();
    request->data = record_bytes(packet);
    ref_ptr<vorlix::client_notification_response_t> response;
    EXPECT_TRUE(from.node().client()->request_wait(request, response, vorlix::enough_time).is_success());
}

// Each is stored, and shown in all windows.
TEST(invitation_service, has_only_so_much_to_do_for_who_invites_without_end) {
    const scratch_dir_t folder;
    const vorlix::relay_process_t relay(folder / "relay");
    fiber::run_in_fiber([&] {
        test_service_t bob(relay.settings()), stranger(relay.settings()), friend_of_bob(relay.settings());
        bob.settings().put(layer_id_t::fixed, "kl.features.session_invitation.receive", "true");
        for (test_service_t* const computer : {&bob, &stranger, &friend_of_bob})
            ASSERT_TRUE(vorlix::comes_online(computer->node()));
        ipc_record_table_t table;
        const invitation_service_t invitations(bob, table);
        std::atomic<uint32_t> changes = 0;
        const config_observer_t observer(
            bob.settings(), string_array_t{"kl.vorlix.invitations"}, [&] { ++changes; });

        const auto invitation = [&] {
            return invitation_t(vorlix::id_of(bob.node()), wall_clock_us() + 3'600'000'000);
        };
        for (int i = 0; i < 30; ++i) {
            const invitation_t sent = invitation();
            tell(stranger, bob, event_t::send, sent);
            tell(stranger, bob, event_t::cancel, sent);
        }
        const invitation_t wanted = invitation();
        tell(friend_of_bob, bob, event_t::send, wanted);
        EXPECT_TRUE(vorlix::comes_true([&] {
            const auto received = kept_invitations_t::load(bob.settings()).received;
            return received.count() == 1 && received.first().invitation == wanted;
        }));
        EXPECT_EQ(changes, 2 * invitation_service_t::most_of_one + 1);
    });
}

} // namespace
} // namespace app
