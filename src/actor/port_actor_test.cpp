#include "actor/port_actor.h"

#include <gtest/gtest.h>

#include <optional>
#include <thread>
#include <vector>

#include "actor/test_run.h"
#include "actor/wait.h"

namespace fiber {
namespace {

FIBER_NOTICE(packet_msg_t, (int, number));

// The numbers that the calling fiber has received: those of packets, and of other messages.
std::vector<int> received() {
    std::vector<int> numbers;
    while (calling_fiber().has_messages()) {
        const auto message = fiber_receive();
        const auto* const packet = msg_cast<packet_msg_t>(*message);
        numbers.push_back(packet ? packet->number : value_of(message));
    }
    return numbers;
}

TEST(port_actor, moves_between_fibers_with_what_was_not_received) {
    std::vector<int> first, second;
    run_in_fiber([&] {
        port_actor_t port(false), other;
        port.send<packet_msg_t>(1);
        port.send<packet_msg_t>(2);
        port.bind_current_loop();
        port.bind_current_loop();
        other.send<packet_msg_t>(11);
        port.send<packet_msg_t>(3);
        calling_fiber().post(make_ref<number_msg_t>(12));

        port.unbind_loop();
        port.send<packet_msg_t>(4);
        const auto next = fiber_spawn([&] {
            port.bind_current_loop();
            port.send<packet_msg_t>(5);
            second = received();
        });
        first = received();
        fiber_sleep(5);

        port.send<packet_msg_t>(6); // to nobody, since the fiber has ended
        port.bind_current_loop();
        EXPECT_EQ(received(), std::vector{6});
    });
    EXPECT_EQ(first, (std::vector{11, 12}));
    EXPECT_EQ(second, (std::vector{1, 2, 3, 4, 5}));
}

TEST(port_actor, takes_its_reports_back_when_it_is_purged_or_destroyed) {
    run_in_fiber([] {
        std::optional<port_actor_t> gone(std::in_place);
        port_actor_t purged, other;
        for (int i = 1; i <= 2; ++i) {
            gone->send<packet_msg_t>(10 + i);
            purged.send<packet_msg_t>(20 + i);
            other.send<packet_msg_t>(30 + i);
        }
        std::thread([&] { gone->send<packet_msg_t>(13); }).join(); // still on its way
        gone.reset();
        purged.purge();
        fiber_sleep(1);
        purged.send<packet_msg_t>(23);
        EXPECT_EQ(received(), (std::vector{31, 32, 23}));
    });
}

} // namespace
} // namespace fiber
