#include "relay_server/test_client.h"

namespace relay_server {
namespace {

TEST_F(trial_t, wakes_a_computer_by_its_neighbour) {
    relay_process_t relay(folder);
    test_client_t neighbour(bob, relay.address());
    neighbour.greet();
    uint32_t id = 0;
    {
        test_client_t sleeper(alice, relay.address());
        id = sleeper.greet();
        device_request_t macs;
        macs.macs = {{{0, 1, 2, 3, 4, 5}}};
        EXPECT_EQ(sleeper.ask<device_response_t>(macs)->result, vorlix_success);
    }
    resolve_request_t who;
    who.id = id;
    ref_ptr<resolve_response_t> answer;
    do // until its end is known
        answer = neighbour.ask<resolve_response_t>(who);
    while (answer->target.flags & connect_target_t::is_online);
    EXPECT_EQ(answer->target.flags, connect_target_t::is_wakeable);
    neighbour.send_hex("0000 32 00 00000001 04 00000000 05f5e102");
    EXPECT_EQ(neighbour.receive_hex(),
              "0000"
              "34"
              "00"
              "00000000"
              "00000001"
              "000102030405");
}

} // namespace
} // namespace relay_server
