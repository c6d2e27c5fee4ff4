/*
 * Tests event_t and poller_t with real descriptors. The poller is taken through one sequence of
 * waits in which each result depends on what the earlier waits consumed and on the changes made in
 * between. A further test interrupts a wait with signals to check its deadline.
 */
#include "base/threads/poller.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <thread>

#include "base/threads/event.h"

namespace base {
namespace {

std::array<fd_handle_t, 2> socket_pair() {
    int fds[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
    return {fd_handle_t(fds[0]), fd_handle_t(fds[1])};
}

TEST(event, wakes_its_waiter_once_for_any_number_of_signals) {
    event_t event;
    EXPECT_EQ(event.wait_for(10), wait_result_t::timed_out);
    // Two signals before the wait count as one: the first wait takes both, and the next runs out
    // of time.
    event.signal();
    event.signal();
    EXPECT_EQ(event.wait(), wait_result_t::signalled);
    EXPECT_EQ(event.wait_for(1), wait_result_t::timed_out);

    std::thread other([&] { event.signal(); });
    EXPECT_EQ(event.wait_for(10000), wait_result_t::signalled);
    other.join();
}

TEST(poller, reports_what_is_ready_in_order) {
    auto [near, far] = socket_pair();
    event_t quiet, loud;
    poller_t poller;
    poller.add(quiet, poll_read, 1);
    poller.add(near, poll_read | poll_write, 2);
    poller.add(loud, poll_read, 3);
    loud.signal();
    // Nobody signalled quiet, and near has nothing to read but room to write, so two of the three
    // are ready, in the order they were added.
    ASSERT_EQ(poller.wait(0), wait_result_t::signalled);
    ASSERT_EQ(poller.ready().size(), 2u);
    EXPECT_EQ(poller.ready()[0].user_data, 2u);
    EXPECT_EQ(poller.ready()[0].events, poll_write);
    EXPECT_EQ(poller.ready()[1].object, &loud);

    EXPECT_TRUE(poller.modify(near, poll_read, poller_t::change_t::keep_only));
    // The wait before consumed the signal of loud, and near no longer asks for poll_write, so
    // nothing is left to report.
    EXPECT_EQ(poller.wait(1), wait_result_t::timed_out);
    ASSERT_EQ(write(far.fd(), "x", 1), 1);
    far.close();
    ASSERT_EQ(poller.wait(0), wait_result_t::signalled);
    EXPECT_EQ(poller.ready()[0].events, poll_read | poll_error); // the last byte can still be read

    EXPECT_TRUE(poller.remove(near));
    EXPECT_FALSE(poller.remove(near));
    EXPECT_FALSE(poller.modify(near, 0, poller_t::change_t::replace));
    EXPECT_TRUE(poller.contains(loud));
    EXPECT_EQ(poller.wait(1), wait_result_t::timed_out);
    poller.clear();
    EXPECT_EQ(poller.wait(1), wait_result_t::failed);
}

TEST(poller, passes_over_a_descriptor_that_was_closed) {
    fd_waitable_t closed(dup(0));
    ::close(closed.fd());
    event_t event;
    poller_t poller;
    poller.add(closed, poll_read);
    poller.add(event, poll_read);
    EXPECT_EQ(poller.wait(20), wait_result_t::timed_out);
}

TEST(poller, keeps_its_time_limit_when_signals_interrupt_it) {
    struct sigaction action {};
    // The handler may be empty but must exist, because SIGUSR1 would otherwise end the process.
    action.sa_handler = [](int) {};
    sigaction(SIGUSR1, &action, nullptr);
    event_t event;
    std::atomic<bool> done = false;
    const pthread_t waiter = pthread_self();
    std::thread other([&] {
        while (!done) {
            pthread_kill(waiter, SIGUSR1);
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    });
    const auto start = std::chrono::steady_clock::now();
    // Signals come about every 5 ms. A wait that began its 60 ms anew after each would not end,
    // and one that gave up at the first would be too early.
    EXPECT_EQ(event.wait_for(60), wait_result_t::timed_out);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(60));
    done = true;
    other.join();
}

} // namespace
} // namespace base
