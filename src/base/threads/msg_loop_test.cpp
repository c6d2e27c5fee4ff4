/*
 * Drives a real loop thread through its queue, its restarts, its watches and its periodic call.
 * Calls leave their traces in variables of the test, which reads plain ones after a stop has
 * joined the thread or inside a send(). Atomic ones are polled with eventually(), since the moment
 * of their change isn't known. Several tests post before the start, so that the content of the
 * queue is settled before anything runs.
 */
#include "base/threads/msg_loop.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <numeric>

#include "base/system/clocks.h"
#include "base/threads/test_support.h"

namespace base {
namespace {

using testing::ElementsAre;

class msg_loop : public testing::Test {
protected:
    void add(int n) { ran_.push_back(n); }

    msg_loop_t loop_;
    // Has no lock: the loop's thread fills it, and the tests read it when that thread has been
    // joined.
    std::vector<int> ran_;
};

TEST_F(msg_loop, runs_calls_in_order_and_goes_on_after_an_exception) {
    // Posts 4 before it adds 1, but the other calls are already queued, so 4 comes last. The
    // send() further down runs 3 on the spot instead of queueing it behind 4.
    loop_.post([this] {
        EXPECT_TRUE(loop_.is_current());
        loop_.post([this] { add(4); });
        add(1);
    });
    loop_.post([] { throw invalid_state_exception_t(); });
    loop_.post([] { throw std::runtime_error("none of ours"); });
    loop_.post([this] { add(2); });
    loop_.post([this] {
        EXPECT_TRUE(loop_.send([this] { add(3); })); // at once
    });
    loop_.start("a loop");
    loop_.stop();
    EXPECT_THAT(ran_, ElementsAre(1, 2, 3, 4));
    EXPECT_FALSE(loop_.is_current());
}

TEST_F(msg_loop, send_returns_what_happened) {
    EXPECT_FALSE(loop_.send([this] { add(1); }));
    loop_.start("a loop");
    EXPECT_TRUE(loop_.send([this] { add(2); }));
    EXPECT_THROW(loop_.send([] { throw invalid_state_exception_t(); }), invalid_state_exception_t);
    loop_.stop();
    EXPECT_FALSE(loop_.send([this] { add(3); }));
    EXPECT_THAT(ran_, ElementsAre(2));
}

TEST_F(msg_loop, cancels_by_key_and_by_bound_object) {
    const int owner = 0, other = 0;
    loop_.post([this] { add(1); }, &owner);
    loop_.post([this] { add(2); }, &other);
    loop_.post({&owner, [this] { add(3); }});
    loop_.post([this] { add(4); });
    // Takes 1 by its key and 3 by its bound object. The null key after it matches nothing: 4 came
    // without a key and still runs.
    loop_.cancel(&owner);
    loop_.cancel(nullptr);
    loop_.start("a loop"); // what was posted before waits for it
    loop_.stop();
    EXPECT_THAT(ran_, ElementsAre(2, 4));
}

TEST_F(msg_loop, lets_go_who_waits_for_a_call_that_is_cancelled) {
    loop_.start("a loop");
    semaphore_t go_on;
    // Holds the loop, so the sender's call can only be cancelled, not run.
    loop_.post([&] { go_on.wait(); });
    std::atomic<bool> is_back = false;
    std::thread sender([&] {
        EXPECT_FALSE(loop_.send({&is_back, [this] { add(1); }}));
        is_back = true;
    });
    // Cancels again and again, because a cancel that comes before the sender has queued its call
    // finds nothing.
    EXPECT_TRUE(eventually([&] {
        loop_.cancel(&is_back);
        return is_back.load();
    }));
    go_on.post();
    sender.join();
    loop_.stop();
}

TEST_F(msg_loop, can_start_again) {
    loop_.stop();
    for (int round = 0; round < 3; ++round) {
        loop_.start("again");
        loop_.start("ignored");
        // The reference to the counter holds, as stop() returns after the call has run and before
        // the next round.
        loop_.post([&] { add(round); });
        loop_.stop();
    }
    EXPECT_THAT(ran_, ElementsAre(0, 1, 2));
}

TEST_F(msg_loop, destroys_what_it_never_ran_while_it_can_still_be_posted_to) {
    struct last_words_t {
        // Runs while the queue is being cleared in the loop's destructor, and calls back into that
        // queue. Destroying the call under the queue's lock, which isn't recursive, would lock up
        // here.
        ~last_words_t() {
            loop.cancel(this);
            loop.post([] {});
        }
        dispatcher_t& loop;
    };
    loop_.post([words = std::make_shared<last_words_t>(loop_)] {});
}

TEST_F(msg_loop, serves_watched_objects_until_they_are_removed) {
    int fds[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
    fd_handle_t near(fds[0]), far(fds[1]);
    std::string received;
    loop_.watch_add(near, [&] { // before the start
        char c = 0;
        // Takes one byte for each call, so "abc" needs three. After them the closed far end makes
        // read() return 0, and the watch removes itself from inside its own call.
        if (read(near.fd(), &c, 1) == 1)
            received += c;
        else
            loop_.watch_remove(near); // hung up
    });
    loop_.start("a loop");
    ASSERT_EQ(write(far.fd(), "abc", 3), 3);
    far.close();
    EXPECT_TRUE(eventually([&] {
        bool is_complete = false;
        // Reads the string on the loop's thread, the one that appends to it.
        return loop_.send([&] { is_complete = received == "abc"; }) && is_complete;
    }));

    auto event = std::make_unique<event_t>();
    std::atomic<int> first = 0, second = 0;
    const int object = 0;
    loop_.watch_add(*event, [&] { ++first; });
    // A second watch of the same event: one signal has to reach both, and the bound object lets
    // this one be removed alone.
    loop_.watch_add(*event, {&object, [&] { ++second; }});
    event->signal();
    EXPECT_TRUE(eventually([&] { return first == 1 && second == 1; }));
    loop_.watch_remove(*event, &object);
    event->signal();
    EXPECT_TRUE(eventually([&] { return first == 2; }));
    // May or may not be served before the removal, so the first counter isn't checked again.
    event->signal();
    loop_.watch_remove(*event);
    event.reset(); // nobody looks at it any more
    loop_.stop();
    loop_.start("again");
    loop_.stop();
    EXPECT_EQ(second, 1);
}

TEST_F(msg_loop, runs_the_periodic_call) {
    loop_.start("a loop");
    std::atomic<int> slow = 0, fast = 0;
    loop_.set_periodic(3600000, [&] { ++slow; });
    const stopwatch_t stopwatch;
    // Replaces the hourly call, which therefore never gets to run.
    loop_.set_periodic(10, [&] { ++fast; });
    EXPECT_TRUE(eventually([&] { return fast >= 5; }));
    EXPECT_GE(stopwatch.elapsed(), 45000);
    loop_.clear_periodic();
    // Final by now: clear_periodic() returns after the loop has made the change, and no run can be
    // under way.
    const int runs = fast;
    sleep_ms(30);
    EXPECT_EQ(fast, runs);
    EXPECT_EQ(slow, 0);
}

// Posts, sends, watches and cancellations of many threads at once, for the thread sanitizer above all.
TEST_F(msg_loop, serves_many_threads) {
    loop_.start("a loop");
    std::vector<std::thread> threads;
    std::array<int, 4> last{}; // touched by the loop only
    for (int t = 0; t < 4; ++t) {
        threads.emplace_back([&, t] {
            event_t event;
            for (int i = 1; i <= 500; ++i) {
                loop_.post([&, t, i] {
                    // Fails when a post of this thread is lost or overtaken by a later one.
                    EXPECT_EQ(last[t], i - 1);
                    last[t] = i;
                });
                // Races on purpose: the call has either run or is dropped by the cancel, and both
                // are fine.
                loop_.post([] {}, &event);
                loop_.cancel(&event);
                if (i % 50 == 0) {
                    loop_.watch_add(event, [] {});
                    event.signal();
                    // Queued behind the post of this round, so it must find i already stored.
                    EXPECT_TRUE(loop_.send([&] { EXPECT_EQ(last[t], i); }));
                    // Has to come before the event goes out of scope. The last round, 500, is a
                    // multiple of 50 and so ends with a removal too.
                    loop_.watch_remove(event);
                }
            }
        });
    }
    for (std::thread& thread : threads)
        thread.join();
    loop_.stop();
    // Four threads with 500 posts each.
    EXPECT_EQ(std::accumulate(last.begin(), last.end(), 0), 2000);
}

} // namespace
} // namespace base
