#pragma once

#include <atomic>
#include <memory>

#include "base/threads/timers.h"
#include "base/threads/worker_pool.h"

namespace base {

// An object that works on a pool between its start and its stop. Both run on the pool's control thread and do
// nothing the second time. A service is stopped before it is destroyed, by the class that owns it.
class service_t {
public:
    enum class state_t : int32_t { stopped, starting, started, stopping };

    explicit service_t(worker_pool_t& owner) : owner_(owner) {}
    virtual ~service_t();
    service_t(const service_t&) = delete;
    service_t& operator=(const service_t&) = delete;

    void start();
    void stop();
    state_t state() const { return state_; }
    worker_pool_t& owner() const { return owner_; }

    // From any thread, without waiting for it.
    void start_on_owner();
    void stop_on_owner();

protected:
    // Called without a lock. Where on_start() raises an exception, the service is still stopped.
    virtual void on_start() = 0;
    virtual void on_stop() = 0;

    // For those that start or stop in several steps, on any thread: the work comes between the two calls, and
    // only where the first returns true.
    bool begin_start() { return begin(state_t::stopped, state_t::starting, state_t::stopping); }
    void finish_start() { state_ = state_t::started; }
    bool begin_stop() { return begin(state_t::started, state_t::stopping, state_t::starting); }
    void finish_stop() { state_ = state_t::stopped; }

private:
    bool begin(state_t from, state_t to, state_t opposite);

    log_source_t log_{"service"};
    worker_pool_t& owner_;
    std::atomic<state_t> state_ = state_t::stopped;
};

// Stops the service and destroys it, both on its control thread. Returns without waiting for it.
void stop_and_delete_on_owner(std::unique_ptr<service_t> service);

// While started, has its handler called on the pool's workers:
//
//  - for each signal of an event, a timer_thread_t or a process_waiter_t. It wakes one worker, which runs the
//    handlers of all services of that event. Signals that come faster than the workers take them may be
//    dropped, but never the last one.
//  - whenever a descriptor can be read. All workers watch it, and several may run the handler at once.
class poll_service_t : public service_t {
public:
    poll_service_t(worker_pool_t& pool, waitable_t& object, callable_t<void()> handler,
                   served_by_t served_by = served_by_t::any_worker)
        : service_t(pool), object_(object), handler_(std::move(handler)), served_by_(served_by) {}

private:
    void on_start() override;
    void on_stop() override;

    waitable_t& object_;
    const callable_t<void()> handler_;
    const served_by_t served_by_;
};

// While started and armed, has a call run at a fixed rate on the pool's workers, one run after the other. A
// slow call makes the next one follow at once; what it missed isn't made up for.
class timer_service_t : public service_t {
public:
    timer_service_t(worker_pool_t& pool, uint32_t rate, callable_t<void()> tick); // rate: runs per second
    void set_rate(uint32_t rate);                                                 // from the next run on

    void arm(); // the first run comes one period from now
    void disarm();

private:
    void on_start() override { ticks_.start(); }
    void on_stop() override { ticks_.stop(); }
    void run();

    log_source_t log_{"timer service"};
    callable_t<void()> tick_;
    std::mutex mutex_;
    int64_t period_us_ = 0;
    bool is_armed_ = false;
    bool is_running_ = false;
    timer_thread_t timer_;
    poll_service_t ticks_;
};

} // namespace base
