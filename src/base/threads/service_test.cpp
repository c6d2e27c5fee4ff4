/*
 * Tests the service's life cycle with a subclass that records its hooks. Each start and stop goes
 * through call_wait() of a pool, and the list of steps shows at the end which calls had an effect.
 */
#include "base/threads/service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace base {
namespace {

class recorder_t : public service_t {
public:
    recorder_t(worker_pool_t& pool, std::vector<string_t>& steps) : service_t(pool), steps_(steps) {}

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
    recorder_t service(pool, steps);
    const auto start = [&] { service.start(); };
    const auto stop = [&] { service.stop(); };
    // Nothing was started yet, so this leaves no step.
    pool.call_wait(stop);
    service.fails = true;
    // The hook throws before it records anything, and the state falls back to stopped; otherwise
    // the next start would do nothing.
    EXPECT_THROW(pool.call_wait(start), invalid_state_exception_t);
    service.fails = false;
    pool.call_wait(start);
    pool.call_wait(start);
    EXPECT_EQ(service.state(), service_t::state_t::started);
    pool.call_wait(stop);
    pool.call_wait(stop);
    EXPECT_THAT(steps, testing::ElementsAre("started", "stopped"));
}

} // namespace
} // namespace base
