/*
 * Writes each hook of a worker into one string, so that a single comparison checks which of them
 * ran and in what order.
 */
#include "actor/fiber_worker.h"

#include <gtest/gtest.h>

#include <string>

#include "actor/test_run.h"
#include "actor/wait.h"

namespace fiber {
namespace {

class worker_t : public fiber_worker_t {
public:
    worker_t(std::string& calls, bool is_enabled) : fiber_worker_t(is_enabled), calls_(calls) {}
    ~worker_t() override { calls_ += " gone"; }

private:
    void on_start() override { calls_ += "start"; }
    void on_fiber_begin() override { calls_ += " begin"; }
    void handle(ref_ptr<msg_t> message) override {
        calls_ += " handle";
        send(message);
    }
    void on_stop() override { calls_ += " stop"; }
    void after_stop() override { calls_ += " stopped"; }

    std::string& calls_;
};

TEST(fiber_worker, handles_messages_on_its_own_fiber_until_it_is_stopped) {
    std::string calls;
    run_in_fiber([&] {
        auto worker = make_ref<worker_t>(calls, true);
        // There is no fiber yet, so this calls no hook and leaves no trace in the string.
        worker->stop();
        worker->add_receiver(ref_ptr(&calling_fiber()));
        worker->add_receiver(ref_ptr(&calling_fiber()));
        worker->start();
        worker->fiber()->post(make_ref<number_msg_t>(1));
        // This wait gives the worker its first chance to run: it begins, handles the 1 and sends
        // it back.
        EXPECT_EQ(value_of(fiber_receive()), 1);
        worker->remove_receiver(ref_ptr(&calling_fiber()));
        worker->fiber()->post(make_ref<number_msg_t>(2));
        worker->stop();
        worker = nullptr;
        // The worker still has the 2 and then the quit in its queue. It handles the 2 after stop()
        // has returned, with no receiver left, and goes when its fiber drops the last reference.
        fiber_sleep(1);
        EXPECT_FALSE(calling_fiber().has_messages());
    });
    EXPECT_EQ(calls, "start begin handle stop stopped handle gone");
}

TEST(fiber_worker, never_starts_when_it_is_not_enabled) {
    std::string calls;
    run_in_fiber([&] {
        const auto worker = make_ref<worker_t>(calls, false);
        worker->start();
        EXPECT_FALSE(worker->fiber());
    });
    EXPECT_EQ(calls, " gone");
}

} // namespace
} // namespace fiber
