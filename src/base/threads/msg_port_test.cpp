/*
 * Checks that a closed port leaves none of its calls queued, running or holding anything,
 * whichever thread closes it. Many tests first block the loop with a call that waits on a
 * semaphore, so that later calls are surely still queued when the port closes, and then let it go
 * on. Others close from inside a call, from two loops at once, or while several threads keep
 * calling. A hang is a failure here as much as a wrong value.
 */
#include "base/threads/msg_port.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/system/clocks.h"
#include "base/threads/msg_loop.h"
#include "base/threads/test_support.h"

namespace base {
namespace {

using testing::ElementsAre;

class msg_port : public testing::Test {
protected:
    msg_port() { loop_.start("a loop"); }

    // Keeps the loop busy until go_on_ is posted.
    void block() {
        loop_.post([this] {
            blocked_.post();
            go_on_.wait();
        });
        // Returns when the blocking call is running, not merely queued, so what is posted next
        // stays in the queue.
        blocked_.wait();
    }

    msg_loop_t loop_;
    semaphore_t blocked_, go_on_;
};

TEST_F(msg_port, drops_its_own_queued_calls_when_it_closes) {
    std::vector<int> ran;
    msg_port_t port(loop_), other(loop_);
    port.post([&] { ran.push_back(1); }); // not yet open
    EXPECT_FALSE(port.send([&] { ran.push_back(2); }));
    EXPECT_TRUE(port.open());
    EXPECT_FALSE(port.open());
    other.open();
    port.post([&] { ran.push_back(3); });
    EXPECT_TRUE(port.send([&] { ran.push_back(4); }));

    block();
    const auto held = std::make_shared<int>();
    for (int i = 0; i < 3; ++i) {
        // Each queued call holds a copy of the pointer. The count of 1 after the closing shows
        // that the calls were destroyed, not just marked to be skipped.
        port.post([&, held] { ran.push_back(5); });
        other.post([&, i] { ran.push_back(6 + i); });
    }
    port.close();
    EXPECT_EQ(held.use_count(), 1);
    port.close();
    port.open();
    port.post([&] { ran.push_back(9); });
    go_on_.post();
    loop_.stop();
    // 1 and 2 met a port not yet open, and the three 5s went with the closing. The other port's 6,
    // 7 and 8 stay, and 9 came after the port was opened again.
    EXPECT_THAT(ran, ElementsAre(3, 4, 6, 7, 8, 9));
}

TEST_F(msg_port, waits_for_a_call_that_runs_and_for_what_it_holds) {
    std::atomic<bool> has_ended = false;
    msg_port_t port(loop_);
    port.open();
    // The deleter runs even for a null pointer, when the call itself is destroyed. So the flag is
    // set only after the body has ended, and close() must wait for that as well.
    port.post([&, late = std::shared_ptr<void>(nullptr, [&](void*) {
                      sleep_ms(20);
                      has_ended = true;
                  })] {
        blocked_.post();
        sleep_ms(20);
    });
    blocked_.wait();
    port.close();
    EXPECT_TRUE(has_ended);
}

TEST_F(msg_port, closes_when_its_object_is_deleted_by_its_own_call) {
    struct window_t {
        explicit window_t(dispatcher_t& loop) : port(loop) { port.open(); }
        ~window_t() { port.close(); }
        msg_port_t port;
        int clicks = 0;
    };
    auto* window = new window_t(loop_);
    // Both calls have to be queued before the first one runs, or the second would be posted
    // through a deleted window.
    block();
    // The destructor closes the port on the thread of this very call, which close() doesn't wait
    // for. The second call must be dropped, as it would find a null window.
    window->port.post([&window] { delete std::exchange(window, nullptr); });
    window->port.post([&window] { ++window->clicks; });
    go_on_.post();
    loop_.stop();
    EXPECT_EQ(window, nullptr);
}

// The last owner of an object may be a call to it, which is dropped or ends.
TEST_F(msg_port, closes_when_a_call_held_the_last_reference) {
    struct session_t {
        explicit session_t(dispatcher_t& loop) : port(loop) { port.open(); }
        msg_port_t port;
    };
    const auto post_and_forget = [](dispatcher_t& loop) {
        auto session = std::make_shared<session_t>(loop);
        // When the function returns, the call owns the session alone, so the session ends with the
        // call.
        session->port.post([session] {});
        return std::weak_ptr(session);
    };
    const auto ended = post_and_forget(loop_);
    EXPECT_TRUE(eventually([&] { return ended.expired(); }));

    block();
    const auto dropped = post_and_forget(loop_);
    // The closing drops the queued call, but the temporary pointer keeps the session until the end
    // of the statement. The port is then destroyed on this thread.
    dropped.lock()->port.close();
    EXPECT_TRUE(dropped.expired());
    go_on_.post();

    auto idle_loop = std::make_unique<msg_loop_t>();
    const auto never_run = post_and_forget(*idle_loop);
    // Clearing the queue destroys the session, whose port closes and cancels on the same loop in
    // the middle of that.
    idle_loop.reset();
    EXPECT_TRUE(never_run.expired());
}

TEST_F(msg_port, lets_go_who_waits_in_send) {
    msg_port_t port(loop_);
    port.open();
    block();
    std::thread sender([&] { EXPECT_FALSE(port.send([] { ADD_FAILURE(); })); });
    sleep_ms(10); // most often it waits by then
    port.close();
    sender.join(); // although the loop is still busy
    go_on_.post();
}

// Two threads notice the end of a connection at the same time, and both close everything, inside calls to it.
TEST_F(msg_port, closes_from_two_threads_at_once) {
    msg_loop_t other_loop;
    other_loop.start("another");
    for (int round = 0; round < 200; ++round) {
        msg_port_t port(loop_), other(other_loop);
        std::atomic<int> inside = 0;
        const auto shut_down = [&] {
            // Neither call goes on until both are running. Each then waits for the other one's
            // end, a circle that close() has to break.
            for (++inside; inside < 2;)
                std::this_thread::yield();
            port.close();
            other.close();
        };
        port.open();
        other.open();
        port.post(shut_down);
        other.post(shut_down);
        // Closing earlier could drop one of the calls, and the other would spin for ever.
        while (inside < 2)
            std::this_thread::yield();
        // Waits for both calls, which use the locals of this round.
        port.close();
        other.close();
    }
}

// Calls come from several threads while their object goes away.
TEST_F(msg_port, never_lets_a_call_outlive_its_object) {
    struct panel_t {
        explicit panel_t(dispatcher_t& loop) : port(loop) { port.open(); }
        ~panel_t() {
            port.close();
            is_alive = false;
        }
        void touch() {
            EXPECT_TRUE(is_alive);
            ++touched;
        }
        msg_port_t port;
        bool is_alive = true; // not atomic: the sanitizer sees a call that comes too late
        int touched = 0;
    };
    for (int round = 0; round < 100; ++round) {
        auto panel = std::make_unique<panel_t>(loop_);
        std::atomic<bool> is_closed = false;
        std::vector<std::thread> callers;
        for (int i = 0; i < 3; ++i) {
            callers.emplace_back([&, i] {
                while (!is_closed) {
                    if (i == 0)
                        panel->port.send([&] { panel->touch(); });
                    else
                        panel->port.post([&] { panel->touch(); });
                    std::this_thread::yield();
                }
            });
        }
        // Every third round closes on the loop's own thread, the others on this one.
        if (round % 3 == 0)
            loop_.send([&] { panel->port.close(); });
        else
            panel->port.close();
        // Not synchronized with touch() except through close(), so a late call shows up as a wrong
        // value or a data race.
        panel->is_alive = false;
        is_closed = true;
        for (std::thread& caller : callers)
            caller.join();
        // Only after the join, as the callers use the port until they see the flag. The destructor
        // closes it a second time.
        panel.reset();
    }
}

} // namespace
} // namespace base
