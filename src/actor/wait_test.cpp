#include "actor/wait.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>
#include <vector>

#include "actor/test_run.h"

namespace fiber {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

struct stream_t : sender_t {};
FIBER_NOTICE(connect_msg_t);
FIBER_NOTICE(error_msg_t, (int, result));
FIBER_NOTICE(packet_msg_t, (int, number));

// The numbers of all packets that are left, in the order in which they will be received.
std::vector<int> packets_left() {
    std::vector<int> numbers;
    while (calling_fiber().has_messages())
        numbers.push_back(msg_cast<packet_msg_t>(*fiber_receive())->number);
    return numbers;
}

TEST(wait, takes_only_what_it_wants_and_leaves_the_rest_in_order) {
    run_in_fiber([] {
        const stream_t stream, other;
        fiber_t& self = calling_fiber();
        self.post(make_ref<packet_msg_t>(&stream, 1));
        self.post(make_ref<error_msg_t>(&other, 5));
        self.post(make_ref<packet_msg_t>(&other, 2));
        self.post(make_ref<error_msg_t>(&stream, 6));
        self.post(make_ref<packet_msg_t>(&stream, 3));

        const auto got = fiber_wait_for<connect_msg_t, error_msg_t>(stream);
        EXPECT_FALSE(got.as<connect_msg_t>());
        ASSERT_TRUE(got.as<error_msg_t>());
        EXPECT_EQ(got.as<error_msg_t>()->result, 6);
        EXPECT_TRUE(fiber_wait_for<error_msg_t>().message);
        EXPECT_EQ(packets_left(), (std::vector{1, 2, 3}));
    });
}

TEST(wait, waits_for_what_has_not_come_yet) {
    run_in_fiber([] {
        const stream_t stream;
        fiber_t& self = calling_fiber();
        std::thread other([&] {
            for (int number = 1; number <= 5; ++number)
                self.post(make_ref<packet_msg_t>(&stream, number));
        });
        const auto got = fiber_wait_if([](const msg_t& message) {
            const auto* const packet = msg_cast<packet_msg_t>(message);
            return packet && packet->number == 4;
        });
        EXPECT_TRUE(got.message);
        other.join();
        fiber_sleep(1);
        EXPECT_EQ(packets_left(), (std::vector{1, 2, 3, 5}));
    });
}

TEST(wait, ends_at_one_deadline_for_all_its_parts) {
    run_in_fiber([] {
        const stream_t stream;
        fiber_t& self = calling_fiber();
        const auto start = steady_clock::now();
        const deadline_t deadline = 40;
        int parts = 0;
        for (;; ++parts) {
            self.scheduler().add_timer(ref_ptr(&self), 15, make_ref<packet_msg_t>(&stream, parts));
            if (fiber_wait_for<packet_msg_t>(stream, deadline).timed_out)
                break;
        }
        EXPECT_LE(parts, 2);
        EXPECT_GE(steady_clock::now() - start, milliseconds(40));

        EXPECT_EQ(deadline.left(), 0u);
        self.post(make_ref<connect_msg_t>(&stream)); // is here before the time is found to be up
        EXPECT_TRUE(fiber_wait_for<connect_msg_t>(deadline).message);
        EXPECT_TRUE(fiber_wait_for<connect_msg_t>(deadline).timed_out);
    });
}

TEST(wait, ends_when_the_fiber_is_to_end) {
    run_in_fiber([] {
        const auto worker = fiber_spawn([] {
            const auto got = fiber_wait_for<connect_msg_t>(100000);
            EXPECT_FALSE(got.message || got.timed_out);
            EXPECT_TRUE(fiber_sleep(1)); // there is still time to say goodbye
            EXPECT_FALSE(fiber_wait_for<connect_msg_t>().message);
        });
        fiber_sleep(1);
        worker->quit();
    });
}

TEST(sleep, lasts_as_long_as_asked_and_keeps_messages) {
    run_in_fiber([] {
        const stream_t stream;
        fiber_t& self = calling_fiber();
        for (int number = 1; number <= 3; ++number)
            self.post(make_ref<packet_msg_t>(&stream, number));
        const auto start = steady_clock::now();
        EXPECT_TRUE(fiber_sleep(20));
        EXPECT_GE(steady_clock::now() - start, milliseconds(20));
        EXPECT_TRUE(fiber_sleep(0));
        EXPECT_EQ(packets_left(), (std::vector{1, 2, 3}));
    });
}

} // namespace
} // namespace fiber
