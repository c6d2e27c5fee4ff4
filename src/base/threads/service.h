#pragma once

#include <atomic>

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

protected:
    // Called without a lock. Where on_start() raises an exception, the service is still stopped.
    virtual void on_start() = 0;
    virtual void on_stop() = 0;

private:
    bool begin(state_t from, state_t to, state_t opposite);

    log_source_t log_{"service"};
    worker_pool_t& owner_;
    std::atomic<state_t> state_ = state_t::stopped;
};

} // namespace base
