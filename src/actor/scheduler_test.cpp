#include "actor/scheduler.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <thread>
#include <vector>

#include "actor/test_run.h"
#include "actor/wait.h"
#include "base/threads/waitable.h"

namespace fiber {
namespace {

using std::chrono::steady_clock;

FIBER_MSG(item_msg_t, (uint32_t, thread), (uint32_t, number));

TEST(scheduler, delivers_all_messages_of_many_threads_in_order_then_quits) {
    static constexpr uint32_t thread_count = 8, fiber_count = 200, item_count = 50000;
    uint32_t received = 0, out_of_order = 0;
    steady_clock::time_point quit_moment;
    const uint32_t code = run_in_fiber([&] {
        scheduler_t& scheduler = calling_fiber().scheduler();
        std::vector<ref_ptr<fiber_t>> fibers;
        for (uint32_t i = 0; i < fiber_count; ++i) {
            fibers.push_back(fiber_create(scheduler, [&] {
                std::array<uint32_t, thread_count> next{};
                while (const auto message = fiber_receive()) {
                    const auto* const item = msg_cast<item_msg_t>(*message);
                    out_of_order += item->number < next[item->thread];
                    next[item->thread] = item->number + 1;
                    if (++received == thread_count * item_count) {
                        quit_moment = steady_clock::now();
                        scheduler.set_quit_code(7);
                    }
                }
            }));
        }
        std::vector<std::thread> threads;
        for (uint32_t thread = 0; thread < thread_count; ++thread) {
            threads.emplace_back([&fibers, thread] {
                for (uint32_t number = 0; number < item_count; ++number)
                    fibers[number * 7 % fiber_count]->post(make_ref<item_msg_t>(thread, number));
            });
        }
        while (fiber_sleep(1000000)) {
        }
        for (std::thread& thread : threads)
            thread.join();
    });
    EXPECT_LT(steady_clock::now() - quit_moment, std::chrono::seconds(60));
    EXPECT_EQ(code, 7u);
    EXPECT_EQ(received, thread_count * item_count);
    EXPECT_EQ(out_of_order, 0u);
}

TEST(scheduler, ends_with_its_last_fiber_or_the_first_quit_code) {
    EXPECT_EQ(run_in_fiber([] {}), 0u);
    EXPECT_EQ(run_in_fiber([] {
                  scheduler_t& scheduler = calling_fiber().scheduler();
                  scheduler.set_quit_code(0);
                  scheduler.set_quit_code(7);
                  scheduler.set_quit_code(9);
                  EXPECT_FALSE(fiber_receive());
              }),
              7u);
}

TEST(scheduler, ends_with_a_fiber_that_was_to_last) {
    const auto run_beside_another = [](const callable_t<void()>& entry) {
        return run_in_fiber([&] {
            fiber_create(calling_fiber().scheduler(), entry);
            fiber_sleep(20);
        });
    };
    const auto fail = [] { throw std::bad_alloc(); };
    EXPECT_EQ(run_beside_another(fail), 0u);
    EXPECT_EQ(run_beside_another(lasting(fail)), 1u);
    EXPECT_EQ(run_beside_another(lasting([] { fiber_sleep(10); })), 0u);
    EXPECT_EQ(run_beside_another(lasting([] { throw quit_exception_t(); })), 0u);
    // Somebody waits for what there was no memory to tell.
    EXPECT_EQ(run_beside_another([&] { calling_fiber().scheduler().post_call(fail); }), 1u);
    EXPECT_EQ(run_beside_another([&] {
                  fd_handle_t ready(open("/dev/zero", O_RDONLY | O_CLOEXEC));
                  scheduler_t& scheduler = calling_fiber().scheduler();
                  scheduler.watch_add(ready, poll_read, [&](uint32_t) { fail(); });
                  fiber_sleep(10);
                  scheduler.watch_remove(ready);
              }),
              1u);
}

TEST(scheduler, unwinds_the_fibers_that_do_not_end) {
    std::string ends;
    struct witness_t {
        std::string& ends;
        char name;
        ~witness_t() { ends += name; }
    };
    run_in_fiber([&] {
        scheduler_t& scheduler = calling_fiber().scheduler();
        fiber_create(scheduler, [&] {
            const witness_t witness{ends, 'a'};
            for (;;)
                fiber_sleep(1000);
        });
        fiber_create(scheduler, [&] {
            const witness_t witness{ends, 'b'};
            for (;;) { // one bad record must not end it, but this must
                try {
                    fiber_wait_for<number_msg_t>(100000);
                } catch (const exception_t&) {
                    if (!fiber_sleep(100000))
                        return;
                }
            }
        });
        fiber_sleep(1);
        scheduler.quit();
    });
    std::ranges::sort(ends);
    EXPECT_EQ(ends, "ab");
}

TEST(scheduler, may_go_before_its_fibers_have_run) {
    bool has_run = false, is_gone = false;
    const auto held = std::shared_ptr<void>(nullptr, [&](void*) { is_gone = true; });
    ref_ptr<fiber_t> fiber;
    {
        scheduler_t scheduler;
        fiber = fiber_create(scheduler, [&has_run, held] { has_run = true; });
    }
    fiber->post(make_ref<number_msg_t>(1)); // is harmless
    EXPECT_FALSE(has_run);
}

TEST(scheduler, runs_posted_calls_in_order_and_survives_their_exceptions) {
    std::vector<int> calls;
    run_in_fiber([&] {
        fiber_t& self = calling_fiber();
        std::thread([&] {
            for (int i = 0; i < 3; ++i) {
                self.scheduler().post_call([&calls, i] {
                    EXPECT_FALSE(fiber_current());
                    calls.push_back(i);
                    throw exception_t("nobody waits for this");
                });
            }
            self.post(make_ref<number_msg_t>(3));
        }).join();
        calls.push_back(value_of(fiber_receive()));
    });
    EXPECT_EQ(calls, (std::vector{0, 1, 2, 3}));
}

TEST(scheduler, posts_timers_when_they_are_due) {
    run_in_fiber([] {
        fiber_t& self = calling_fiber();
        scheduler_t& scheduler = self.scheduler();
        const auto start = steady_clock::now();
        timer_id_t early = 0;
        std::thread([&] { early = scheduler.add_timer(ref_ptr(&self), 10); }).join();
        const timer_id_t late = scheduler.add_timer(ref_ptr(&self), 30);
        const timer_id_t never = scheduler.add_timer(ref_ptr(&self), 20);
        EXPECT_TRUE(scheduler.cancel_timer(never));
        EXPECT_FALSE(scheduler.cancel_timer(never));

        EXPECT_EQ(msg_cast<timer_msg_t>(*fiber_receive())->id, early);
        EXPECT_EQ(msg_cast<timer_msg_t>(*fiber_receive())->id, late);
        EXPECT_GE(steady_clock::now() - start, std::chrono::milliseconds(30));
        EXPECT_FALSE(scheduler.cancel_timer(late));
    });
}

TEST(scheduler, wakes_up_for_a_timer_that_another_thread_adds) {
    run_in_fiber([] {
        fiber_t& self = calling_fiber();
        self.scheduler().add_timer(ref_ptr(&self), 100000);
        std::thread other([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(20)); // the scheduler sleeps by now
            self.scheduler().add_timer(ref_ptr(&self), 1);
        });
        EXPECT_TRUE(fiber_receive());
        other.join();
    });
}

// Seven calls are a turn here, and each is as long as that. The last one comes while the first turn runs, and
// the second one ends with those that are already taken.
TEST(scheduler, hears_a_call_that_comes_in_a_long_turn) {
    run_in_fiber([] {
        fiber_t& self = calling_fiber();
        scheduler_t& scheduler = self.scheduler();
        const auto start = steady_clock::now();
        scheduler.post_call([&] {
            for (int i = 0; i < 13; ++i) {
                scheduler.post_call([&, i] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(10));
                    if (i == 0)
                        scheduler.post_call([&] { self.post(make_ref<number_msg_t>(1)); });
                });
            }
        });
        fiber_wait_for<number_msg_t>(20000);
        EXPECT_LT(steady_clock::now() - start, std::chrono::seconds(10));
    });
}

TEST(scheduler, serves_timers_while_fibers_keep_themselves_or_each_other_busy) {
    run_in_fiber([] {
        ref_ptr<fiber_t> alone, ping, pong;
        const fiber_children_guard guard; // they use these three
        const auto echo_to = [](const ref_ptr<fiber_t>& other) {
            while (const auto message = fiber_receive())
                other->post(message);
        };
        alone = fiber_spawn([&] { echo_to(alone); });
        ping = fiber_spawn([&] { echo_to(pong); });
        pong = fiber_spawn([&] { echo_to(ping); });
        alone->post(make_ref<number_msg_t>(1));
        EXPECT_TRUE(fiber_sleep(20));
        ping->post(make_ref<number_msg_t>(1));
        EXPECT_TRUE(fiber_sleep(20));
    });
}

TEST(scheduler, calls_the_watches_of_ready_objects) {
    run_in_fiber([] {
        scheduler_t& scheduler = calling_fiber().scheduler();
        int fds[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
        fd_handle_t near(fds[0]), far(fds[1]);
        std::string calls;

        // The first handler to run removes the other's watch, whose object may then be gone.
        const auto watch = [&](fd_handle_t& object, fd_handle_t& other, char name) {
            scheduler.watch_add(object, poll_write, [&, name](uint32_t events) {
                EXPECT_EQ(events, poll_write);
                calls += name;
                scheduler.watch_remove(object);
                scheduler.watch_remove(other);
            });
        };
        watch(near, far, 'n');
        watch(far, near, 'f');
        fiber_sleep(5);
        EXPECT_EQ(calls, "n");
        EXPECT_THROW(scheduler.watch_remove(near), invalid_state_exception_t);

        scheduler.watch_add(near, 0, [&](uint32_t) { calls += 'x'; });
        scheduler.watch_add(near, poll_write, [&](uint32_t) { // a new handler, but the old events
            calls += 'r';
            scheduler.poll_modify(near, 0, poller_t::change_t::replace);
        });
        fiber_sleep(5);
        EXPECT_EQ(calls, "n");
        EXPECT_TRUE(scheduler.poll_modify(near, poll_read, poller_t::change_t::add));
        ASSERT_EQ(write(far.fd(), "!", 1), 1);
        fiber_sleep(5);
        EXPECT_EQ(calls, "nr");
        scheduler.watch_remove(near);
    });
}

TEST(scheduler, leaves_a_watch_out_while_its_handler_ends_a_fiber) {
    run_in_fiber([] {
        scheduler_t& scheduler = calling_fiber().scheduler();
        int fds[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, fds), 0);
        fd_handle_t near(fds[0]), far(fds[1]);
        const auto worker = fiber_spawn([] {
            fiber_receive();
            EXPECT_TRUE(fiber_sleep(20));
        });
        fiber_sleep(1);
        int calls = 0, depth = 0;
        scheduler.watch_add(near, poll_write, [&](uint32_t) {
            ++calls;
            EXPECT_EQ(++depth, 1);
            if (depth < 100)
                worker->quit();
            --depth;
        });
        fiber_sleep(5);
        while (calls < 2) // it goes on afterwards
            ASSERT_TRUE(fiber_sleep(1));
        scheduler.watch_remove(near);
    });
}

} // namespace
} // namespace fiber
