#include "base/threads/worker_pool.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <latch>
#include <set>

#include "base/threads/service.h"
#include "base/threads/test_support.h"

namespace base {
namespace {

// A service that lives in a test: started here, stopped at its end.
class running_service_t {
public:
    running_service_t(worker_pool_t& pool, waitable_t& object, callable_t<void()> handler,
                      served_by_t served_by = served_by_t::any_worker)
        : service_(pool, object, std::move(handler), served_by) {
        service_.owner().call_wait([this] { service_.start(); });
    }
    ~running_service_t() {
        service_.owner().call_wait([this] { service_.stop(); });
    }

private:
    poll_service_t service_;
};

TEST(worker_pool, has_its_threads_while_it_runs) {
    worker_pool_t pool(2);
    for (int round = 0; round < 2; ++round) {
        int dropped = 0;
        pool.call([&] { ++dropped; });
        EXPECT_FALSE(pool.flush());
        pool.start();
        pool.start();
        for (const char* name : {"ctrl", "wrk0", "wrk1", "wrk2"}) // the last one has priority
            EXPECT_EQ(threads_named(name), 1) << name;
        std::vector<int> order;
        pool.call([&] {
            EXPECT_TRUE(pool.is_control_thread());
            pool.call([&] { order.push_back(1); }); // at once
            order.push_back(2);
        });
        pool.call([&] { order.push_back(3); });
        EXPECT_TRUE(pool.flush());
        EXPECT_THAT(order, testing::ElementsAre(1, 2, 3));
        EXPECT_THROW(pool.call_wait([] { throw invalid_state_exception_t(); }), invalid_state_exception_t);
        pool.stop();
        EXPECT_TRUE(eventually([] { return threads_named("ctrl") + threads_named("wrk0") == 0; }));
        EXPECT_EQ(dropped, 0);
    }
}

TEST(worker_pool, runs_a_handler_once_for_each_signal) {
    worker_pool_t pool(4);
    pool.start();
    event_t event;
    semaphore_t handled;
    std::atomic<int> runs = 0;
    {
        const running_service_t service(pool, event, [&] {
            ++runs;
            handled.post();
        });
        for (int i = 0; i < 1000; ++i) {
            event.signal();
            handled.wait();
        }
    }
    EXPECT_EQ(runs, 1000);
    event.signal();
    pool.stop();
    EXPECT_EQ(runs, 1000);
}

TEST(worker_pool, gives_each_signal_to_a_free_worker) {
    worker_pool_t pool(4);
    pool.start();
    event_t busy, quick;
    std::latch all_busy(4);
    semaphore_t go_on, served;
    const running_service_t slow(pool, busy, [&] {
        all_busy.arrive_and_wait(); // returns only when all workers are here
        go_on.wait();
    });
    const running_service_t fast(pool, quick, [&] { served.post(); });
    for (int i = 0; i < 4; ++i)
        busy.signal();
    all_busy.wait();
    quick.signal();
    EXPECT_FALSE(served.timed_wait(20));
    go_on.post(); // one worker is free, and has to do everything
    for (int i = 0; i < 1000; ++i) {
        ASSERT_TRUE(served.timed_wait(30000));
        quick.signal();
    }
    for (int i = 0; i < 3; ++i)
        go_on.post();
}

TEST(worker_pool, runs_all_handlers_of_an_event_on_one_worker) {
    worker_pool_t pool(4);
    pool.start();
    event_t event;
    semaphore_t done;
    std::vector<std::pair<int, std::thread::id>> runs;
    const auto handler = [&](int number) {
        return callable_t<void()>([&, number] {
            runs.emplace_back(number, std::this_thread::get_id());
            if (number == 1)
                throw invalid_state_exception_t();
            done.post();
        });
    };
    auto first = std::make_unique<running_service_t>(pool, event, handler(1));
    const running_service_t second(pool, event, handler(2));
    event.signal();
    ASSERT_TRUE(done.timed_wait(30000));
    ASSERT_EQ(runs.size(), 2u);
    EXPECT_EQ(runs[0], std::pair(1, runs[1].second));
    first.reset();
    event.signal();
    ASSERT_TRUE(done.timed_wait(30000));
    EXPECT_EQ(runs.back().first, 2);
    EXPECT_EQ(runs.size(), 3u);
}

TEST(worker_pool, takes_over_an_event_from_another_pool) {
    worker_pool_t large(8), small(1);
    large.start();
    small.start();
    event_t event;
    semaphore_t handled;
    for (worker_pool_t* pool : {&large, &small, &large}) {
        const running_service_t service(*pool, event, [&] { handled.post(); });
        for (int i = 0; i < 20; ++i) {
            event.signal();
            ASSERT_TRUE(handled.timed_wait(30000));
        }
    }
    event.signal(); // nobody serves it
    const running_service_t service(small, event, [&] { handled.post(); });
    EXPECT_TRUE(handled.timed_wait(30000));
}

TEST(worker_pool, keeps_single_and_priority_services_to_one_thread) {
    worker_pool_t pool(4);
    pool.start();
    event_t once, urgent;
    std::atomic<int> runs = 0;
    semaphore_t handled;
    const running_service_t single(
        pool, once, [&] { ++runs; }, served_by_t::one_worker_once);
    once.signal();
    EXPECT_TRUE(eventually([&] { return runs == 1; }));
    once.signal();

    std::set<string_t> names;
    const running_service_t priority(
        pool,
        urgent,
        [&] {
            names.insert(current_thread_name());
            handled.post();
        },
        served_by_t::priority_worker);
    for (int i = 0; i < 10; ++i) {
        urgent.signal();
        ASSERT_TRUE(handled.timed_wait(30000));
    }
    EXPECT_THAT(names, testing::ElementsAre("wrk4"));
    EXPECT_EQ(runs, 1);
}

TEST(worker_pool, broadcasts_to_every_worker) {
    worker_pool_t pool(3);
    pool.start();
    std::latch all(3);
    std::atomic<int> runs = 0;
    semaphore_t done;
    pool.broadcast(
        [&] {
            all.arrive_and_wait();
            ++runs;
            throw invalid_state_exception_t();
        },
        [&] {
            EXPECT_EQ(runs, 3);
            done.post();
        });
    EXPECT_TRUE(done.timed_wait(30000));
}

} // namespace
} // namespace base
