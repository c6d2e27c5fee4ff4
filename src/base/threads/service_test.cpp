#include "base/threads/service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/system/clocks.h"
#include "base/threads/test_support.h"

namespace base {
namespace {

class recorder_t : public service_t {
public:
    recorder_t(worker_pool_t& pool, std::vector<string_t>& steps) : service_t(pool), steps_(steps) {}
    ~recorder_t() override { steps_.push_back("destroyed"); }

    bool fails = false;

private:
    void on_start() override {
        EXPECT_EQ(state(), state_t::starting);
        if (fails)
            throw invalid_state_exception_t();
        steps_.push_back("started");
    }
    void on_stop() override {
        EXPECT_EQ(state(), state_t::stopping);
        steps_.push_back("stopped");
    }

    std::vector<string_t>& steps_;
};

TEST(service, starts_and_stops_once_on_the_control_thread) {
    worker_pool_t pool(1);
    pool.start();
    std::vector<string_t> steps;
    auto service = std::make_unique<recorder_t>(pool, steps);
    service->stop_on_owner();
    service->fails = true;
    EXPECT_THROW(pool.call_wait([&] { service->start(); }), invalid_state_exception_t);
    service->fails = false;
    service->start_on_owner();
    service->start_on_owner();
    pool.flush();
    EXPECT_EQ(service->state(), service_t::state_t::started);
    stop_and_delete_on_owner(std::move(service));
    pool.flush();
    EXPECT_THAT(steps, testing::ElementsAre("started", "stopped", "destroyed"));
}

TEST(poll_service, has_no_handler_running_when_it_has_stopped) {
    worker_pool_t pool(4);
    pool.start();
    for (int round = 0; round < 50; ++round) {
        auto event = std::make_unique<event_t>();
        auto value = std::make_unique<std::atomic<int>>();
        auto service = std::make_unique<poll_service_t>(pool, *event, [&] { ++*value; });
        service->start_on_owner();
        for (int i = 0; i < 10; ++i)
            event->signal();
        pool.call_wait([&] { service->stop(); });
        service.reset();
        event.reset();
        value.reset();
    }
}

TEST(timer_service, ticks_while_it_is_armed) {
    worker_pool_t pool(3);
    pool.start();
    std::atomic<int> ticks = 0, inside = 0;
    timer_service_t timer(pool, 50, [&] {
        EXPECT_EQ(++inside, 1); // one after the other, on whatever worker
        if (++ticks == 3)
            timer.set_rate(1000);
        if (ticks < 20)
            timer.arm(); // again
        if (ticks >= 5)
            sleep_ms(5); // longer than a period
        --inside;
        throw invalid_state_exception_t(); // which doesn't stop the others
    });
    EXPECT_THROW(timer.set_rate(0), invalid_argument_exception_t);
    timer.start_on_owner();
    const stopwatch_t stopwatch;
    timer.arm();
    EXPECT_TRUE(eventually([&] { return ticks >= 3; }));
    EXPECT_GE(stopwatch.elapsed(), 60000);
    EXPECT_TRUE(eventually([&] { return ticks >= 20; }));

    timer.disarm();
    pool.call_wait([&] { timer.stop(); });
    const int before = ticks;
    pool.call_wait([&] { timer.start(); });
    sleep_ms(30);
    EXPECT_EQ(ticks, before);
    pool.call_wait([&] { timer.stop(); });
}

} // namespace
} // namespace base
