#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <random>
#include <thread>
#include <vector>

#include "actor/port_actor.h"
#include "actor/run_on.h"
#include "actor/test_run.h"
#include "actor/timer.h"
#include "actor/wait.h"
#include "base/threads/event.h"
#include "base/threads/msg_loop.h"

namespace fiber {
namespace {

class world_t;

// What a message carries, such as a connection. When it goes it does what a destructor may: wait, end other
// fibers, post and spawn.
struct cargo_t {
    explicit cargo_t(world_t& owner);
    ~cargo_t();
    world_t& world;
};
FIBER_MSG(cargo_msg_t, (std::shared_ptr<cargo_t>, cargo));

struct port_t : port_actor_t {
    FIBER_NOTICE(answer_msg_t, (std::shared_ptr<cargo_t>, cargo));
};

// Fibers that post, watch, wait, end and quit at random, together with threads that do the same from outside.
// All must end, and nothing may be left. Each run has its own seed; to run it long, use --gtest_repeat.
class world_t {
public:
    world_t(uint32_t seed, std::atomic<int>& cargo_count) : cargoes(cargo_count), random_(seed) {
        worker_.start("worker");
        for (uint32_t i = 0; i < 8; ++i)
            add(fiber_create(scheduler_, [this] { live(); }));
        std::vector<std::thread> threads;
        for (uint32_t i = 1; i <= 3; ++i)
            threads.emplace_back([this, seed, i] { disturb(std::minstd_rand(seed * 4 + i)); });
        scheduler_.post_call([this] {
            scheduler_.watch_add(event_, poll_read, [this](uint32_t) {
                event_.signal(); // is ready again at once
                end_one();
                scheduler_.watch_remove(event_);
            });
        });
        scheduler_.run();
        is_over_ = true;
        for (std::thread& thread : threads)
            thread.join();
    }

    std::shared_ptr<cargo_t> cargo() { return std::make_shared<cargo_t>(*this); }

    // What any code of a fiber may do, a destructor's too.
    void act() {
        if (--actions_ < 0)
            return;
        const ref_ptr<fiber_t> other = pick(random_());
        const bool may_wait_for = other->id() > calling_fiber().id(); // or they could wait for each other
        switch (random_() % 9) {
        case 0:
            fiber_sleep(random_() % 2);
            break;
        case 1:
        case 2:
            other->post(make_ref<cargo_msg_t>(cargo()));
            break;
        case 3:
            if (may_wait_for)
                other->quit();
            break;
        case 4:
            other->watch();
            if (may_wait_for)
                fiber_wait_for<quit_info_msg_t>(*other);
            break;
        case 5:
            add(fiber_spawn([this, held = cargo()] { live(); }));
            break;
        case 6:
            fiber_run_on(worker_, [&] { other->post(make_ref<cargo_msg_t>(cargo())); });
            break;
        case 7: {
            port_t port;
            fiber_run_on(worker_, [&] { port.send<port_t::answer_msg_t>(cargo()); });
            fiber_wait_for<port_t::answer_msg_t>(port, 1);
            break;
        }
        case 8:
            calling_fiber().quit_children();
            break;
        }
    }

    std::atomic<int>& cargoes;

private:
    void live() {
        timer_t timer;
        for (uint32_t i = random_() % 20; i > 0; --i) {
            timer.start(random_() % 3);
            act();
            if (!fiber_receive())
                break;
        }
    }

    void end_one() { pick(random_())->quit(); }

    void disturb(std::minstd_rand random) {
        const bool quits = random() % 4 == 0;
        for (uint32_t i = 0; i < 300 && !is_over_; ++i) {
            const ref_ptr<fiber_t> other = pick(random());
            switch (random() % 6) {
            case 0:
                scheduler_.post_call([this] { end_one(); });
                break;
            case 1:
                scheduler_.add_timer(other, random() % 3, make_ref<cargo_msg_t>(cargo()));
                break;
            case 2:
                event_.signal();
                break;
            case 3:
                std::this_thread::yield();
                break;
            default:
                other->post(make_ref<cargo_msg_t>(cargo()));
            }
        }
        if (quits)
            scheduler_.quit();
    }

    void add(ref_ptr<fiber_t> fiber) {
        const std::lock_guard guard(mutex_);
        fibers_.push_back(std::move(fiber));
    }
    ref_ptr<fiber_t> pick(uint64_t number) {
        const std::lock_guard guard(mutex_);
        return fibers_[number % fibers_.size()];
    }

    std::minstd_rand random_; // for the scheduler's thread
    int actions_ = 1000;      // then they only receive, and so come to an end
    std::atomic<bool> is_over_ = false;
    event_t event_;
    msg_loop_t worker_;
    std::mutex mutex_;
    std::vector<ref_ptr<fiber_t>> fibers_;
    scheduler_t scheduler_;
};

cargo_t::cargo_t(world_t& owner) : world(owner) {
    ++world.cargoes;
}

cargo_t::~cargo_t() {
    if (fiber_current())
        world.act();
    --world.cargoes;
}

TEST(random_lives, end_and_leave_nothing) {
    static uint32_t seed = 0;
    log_set_file_path("/dev/null");
    for (int i = 0; i < 5; ++i) {
        SCOPED_TRACE(++seed);
        std::atomic<int> cargoes = 0;
        { const world_t world(seed, cargoes); }
        EXPECT_EQ(cargoes, 0);
    }
}

} // namespace
} // namespace fiber
