/*
 * Lets fibers wait, throw and end beside each other, and checks what each of them sees of it. The
 * lambda given to run_in_fiber() is itself a fiber, and what it spawns runs only while it waits:
 * the short fiber_sleep() calls bring the others to their own waits before the next step. Flags
 * that are checked at the end lie outside of it.
 */
#include "actor/fiber.h"

#include <execinfo.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <vector>

#include "actor/test_run.h"
#include "actor/wait.h"

namespace fiber {
namespace {

using numbers_t = std::vector<int>;

// Asks before each receive, since fiber_receive() waits when the queue is empty. No handler may
// swallow the last message, or it waits all the same.
numbers_t receive_all() {
    numbers_t values;
    while (calling_fiber().has_messages())
        values.push_back(value_of(fiber_receive()));
    return values;
}

// Sets a flag when the stack on which it lies is unwound.
struct witness_t {
    bool& is_gone;
    ~witness_t() { is_gone = true; }
};

// The C++ runtime keeps a record of the exceptions being handled for each thread, and fibers share
// one. Both wait inside a catch block here, so a switch between them has to exchange that record
// too. Otherwise the rethrow in the first fiber would find B, caught last.
TEST(fiber, keeps_its_own_exceptions_while_others_handle_theirs) {
    std::string rethrown, other;
    run_in_fiber([&] {
        const auto first = fiber_spawn([&] {
            try {
                try {
                    throw std::runtime_error("A");
                } catch (const std::exception&) {
                    fiber_receive();
                    throw;
                }
            } catch (const std::exception& error) {
                rethrown = error.what();
            }
        });
        const auto second = fiber_spawn([&] {
            try {
                throw std::runtime_error("B");
            } catch (const std::exception& error) {
                fiber_receive();
                other = error.what();
            }
        });
        fiber_sleep(1);
        first->post(make_ref<number_msg_t>(1));
        fiber_sleep(1);
        second->post(make_ref<number_msg_t>(1));
        fiber_sleep(1);
    });
    EXPECT_EQ(rethrown, "A");
    EXPECT_EQ(other, "B");
}

TEST(fiber, ends_alone_when_an_exception_leaves_it) {
    const std::filesystem::path log =
        std::filesystem::temp_directory_path() / ("fiber_test" + std::to_string(getpid()));
    log_set_file_path(log.string());
    const uint32_t code = run_in_fiber([] {
        fiber_spawn([] { throw exception_t("a record of no use"); });
        fiber_spawn([] { throw std::out_of_range("too far"); });
        // Not a std::exception, so it has no text to look for: three fibers fail, but the count
        // below is 2.
        fiber_spawn([] { throw 5; });
        fiber_sleep(5);
        calling_fiber().scheduler().set_quit_code(3);
    });
    EXPECT_EQ(code, 3u);

    int errors = 0;
    std::ifstream file(log);
    for (std::string line; std::getline(file, line);)
        errors += line.starts_with("  error") &&
                  (line.ends_with("a record of no use") || line.ends_with("too far"));
    EXPECT_EQ(errors, 2);
    std::filesystem::remove(log);
    log_set_file_path("/dev/null");
}

TEST(fiber, ends_with_its_children_when_it_is_asked_to) {
    bool has_parent_gone = false, has_child_gone = false, has_run = false;
    run_in_fiber([&] {
        ref_ptr<fiber_t> child;
        const auto parent = fiber_spawn([&] {
            const witness_t witness{has_parent_gone};
            child = fiber_spawn([&] {
                const witness_t inner{has_child_gone};
                EXPECT_FALSE(fiber_receive());
            });
            EXPECT_FALSE(fiber_receive());
            EXPECT_FALSE(fiber_receive()); // it is told again instead of waiting for ever
        });
        // Both must have begun by now: a fiber that is ended before its first run never sets up
        // its witness.
        fiber_sleep(1);
        parent->post(make_ref<number_msg_t>(1)); // dropped: it would have to be received first
        calling_fiber().post(make_ref<number_msg_t>(2));
        parent->quit();
        EXPECT_TRUE(has_parent_gone && has_child_gone);
        EXPECT_EQ(child->state(), fiber_t::state_t::finished);
        EXPECT_EQ(receive_all(), numbers_t{2});

        // No wait follows the spawn, so the guard ends a fiber that is merely created.
        ref_ptr<fiber_t> unborn = fiber_spawn([&] { has_run = true; });
        { const fiber_quit_guard_t guard(unborn); }
        EXPECT_FALSE(unborn);
        parent->quit();
        calling_fiber().quit();
    });
    EXPECT_FALSE(has_run);
}

// In units of fiber_sleep(), slow is told to end at 1 and takes until about 11, so the quit at 5
// reaches joiner while it waits in a quit() itself. That wait must last until slow has finished,
// and joiner's next receive must still tell it to end.
TEST(fiber, learns_that_it_is_to_end_after_it_has_ended_another) {
    run_in_fiber([] {
        const auto joiner = fiber_spawn([] {
            const auto slow = fiber_spawn([] {
                fiber_receive();
                EXPECT_TRUE(fiber_sleep(10));
            });
            fiber_sleep(1);
            slow->quit();
            EXPECT_EQ(slow->state(), fiber_t::state_t::finished);
            EXPECT_FALSE(fiber_receive());
        });
        fiber_sleep(5);
        joiner->quit();
    });
}

TEST(fiber, can_be_ended_from_outside_of_all_fibers) {
    run_in_fiber([] {
        const auto worker = fiber_spawn([] {
            fiber_receive();
            EXPECT_TRUE(fiber_wait_for<quit_msg_t>(20).timed_out); // says goodbye
        });
        fiber_sleep(1);
        // This call runs on the scheduler's thread but in no fiber, and yet quit() must not return
        // before the worker's last wait of 20 is over.
        calling_fiber().scheduler().post_call([worker] {
            worker->quit();
            EXPECT_EQ(worker->state(), fiber_t::state_t::finished);
        });
        fiber_sleep(1);
    });
}

TEST(fiber, is_unwound_by_an_exception_where_it_ignores_the_quit) {
    bool is_gone = false;
    run_in_fiber([&] {
        const auto worker = fiber_spawn([&] {
            const witness_t witness{is_gone};
            // Never leaves by itself: quit() can return only because a later receive throws, which
            // unwinds the stack and the witness on it.
            for (;;)
                fiber_receive();
        });
        fiber_sleep(1);
        worker->quit();
        EXPECT_TRUE(is_gone);
    });
}

TEST(fiber, tells_its_watchers_once) {
    run_in_fiber([] {
        const auto worker = fiber_spawn([] { fiber_receive(); });
        worker->watch();
        worker->watch();
        worker->quit();
        ASSERT_TRUE(msg_cast<quit_info_msg_t>(*fiber_receive(), *worker));
        EXPECT_FALSE(calling_fiber().has_messages());
        worker->watch();
        EXPECT_TRUE(msg_cast<quit_info_msg_t>(*fiber_receive(), *worker));
    });
}

TEST(fiber, lets_handlers_swallow_replace_and_multiply_messages) {
    struct handler_t : msg_handler_t {
        ref_ptr<msg_t> handle(ref_ptr<msg_t> message) override {
            switch (value_of(message)) {
            case 1:
                return {};
            case 2:
                return make_ref<number_msg_t>(20);
            case 3: {
                // When the mailbox goes, its messages return to the front of the queue: 31 and 32
                // come after the returned 30, but ahead of the 4 that was waiting.
                mailbox_t others;
                others.post(make_ref<number_msg_t>(31));
                others.post(make_ref<number_msg_t>(32));
                return make_ref<number_msg_t>(30);
            }
            }
            return message;
        }
    };
    run_in_fiber([] {
        handler_t handler;
        calling_fiber().add_handler(handler);
        for (const int value : {1, 1, 2, 3, 4, 1})
            calling_fiber().post(make_ref<number_msg_t>(value));
        EXPECT_EQ(value_of(calling_fiber().try_receive(false)), 1);
        EXPECT_EQ(value_of(fiber_receive()), 20);
        EXPECT_EQ(value_of(fiber_receive()), 30);
        calling_fiber().remove_handler(handler);
        EXPECT_EQ(receive_all(), (numbers_t{31, 32, 4, 1}));
    });
}

TEST(fiber, begins_a_stack_that_unwinders_can_end_at) {
    run_in_fiber([] {
        void* frames[100];
        // backtrace() fills at most what it is given, so 100 would mean that it hasn't met the end
        // of the stack.
        EXPECT_LT(backtrace(frames, 100), 100);
    });
}

// Does something when it goes, as a message does that holds a connection.
struct at_end_t {
    explicit at_end_t(callable_t<void()> call) : call_(std::move(call)) {}
    ~at_end_t() { call_(); }
    const callable_t<void()> call_;
};
FIBER_MSG(held_msg_t, (std::shared_ptr<at_end_t>, held));

// The worker takes the 1 and returns with the held message still queued. Dropping that one posts
// another and waits, so the queue fills anew while it is cleared, and the newcomer must go too.
TEST(fiber, drops_what_comes_while_its_queue_is_dropped) {
    run_in_fiber([] {
        bool is_gone = false;
        ref_ptr<fiber_t> worker;
        worker = fiber_spawn([&] { fiber_receive(); });
        fiber_sleep(1);
        worker->post(make_ref<number_msg_t>(1));
        worker->post(make_ref<held_msg_t>(std::make_shared<at_end_t>([&] {
            worker->post(make_ref<held_msg_t>(std::make_shared<at_end_t>([&] { is_gone = true; })));
            fiber_sleep(1);
        })));
        while (worker->state() != fiber_t::state_t::finished)
            fiber_sleep(1);
        EXPECT_TRUE(is_gone);
    });
}

// The parent's own code returns at 1, but its child sleeps on until about 11. A watcher that comes
// at 5 finds a parent that is neither at work nor finished, and must still be told.
TEST(fiber, tells_those_who_begin_to_watch_while_its_children_end) {
    run_in_fiber([] {
        const auto parent = fiber_spawn([] {
            fiber_spawn([] {
                fiber_receive();
                fiber_sleep(10);
            });
            fiber_sleep(1);
        });
        fiber_sleep(5); // its children end by now
        parent->watch();
        EXPECT_TRUE(fiber_wait_for<quit_info_msg_t>(*parent, 10000).message);
    });
}

TEST(fiber, hears_of_its_end_again_behind_a_destructor_that_has_waited) {
    bool has_gone_on = false, has_ended = false;
    run_in_fiber([&] {
        const auto worker = fiber_spawn([&] {
            const witness_t witness{has_ended};
            {
                // The quit cuts this sleep short inside a destructor, which no exception may
                // leave. The code behind it hasn't heard of the quit, so its next receive has to
                // say so again.
                const at_end_t waits([] { EXPECT_FALSE(fiber_sleep(100000)); });
            }
            has_gone_on = true;
            EXPECT_FALSE(fiber_receive());
        });
        fiber_sleep(1);
        worker->quit();
    });
    EXPECT_TRUE(has_gone_on && has_ended);
}

// The volatile accesses, one of them after the call, keep the compiler from dropping the frames or
// making a loop of the recursion.
int use_up_stack(int depth, volatile char* caller) {
    volatile char frame[4096];
    frame[0] = *caller;
    return depth ? use_up_stack(depth - 1, frame) + frame[0] : 0;
}

TEST(fiber, ends_the_process_when_it_calls_too_deep) {
    volatile char frame = 0;
    run_in_fiber([&] { use_up_stack(50, &frame); });
    // At 4096 bytes a level, 50 deep takes about 200 KiB and 200 deep about 800 KiB. EXPECT_DEATH
    // runs the latter in a process of its own.
    EXPECT_DEATH(run_in_fiber([&] { use_up_stack(200, &frame); }), "");
}

} // namespace
} // namespace fiber
