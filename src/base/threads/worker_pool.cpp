/*
 * Runs one control loop beside several workers, which share a queue and have one each of their
 * own. A call in the shared queue wakes an idle worker, whose wait then ends with one queued call;
 * while none is idle, it stays there until a worker is about to wait and wakes itself. broadcast()
 * and the shutdown post to a worker's own queue instead. The control thread starts last and stops
 * first, since its calls may use the workers.
 */
#include "base/threads/worker_pool.h"

#include <algorithm>
#include <atomic>

#include "base/errors/call_logged.h"

namespace base {

// The calls that any worker may take.
class worker_pool_t::workers_t : public dispatcher_t {
public:
    explicit workers_t(uint32_t count);
    ~workers_t() override;

    void start();
    void stop();
    bool is_current() const override { return current == this; }
    const std::vector<std::unique_ptr<worker_t>>& all() const { return workers_; }

private:
    friend class worker_t;
    static inline thread_local const workers_t* current = nullptr;

    void wake(bool was_empty) override;

    std::vector<std::unique_ptr<worker_t>> workers_;
};

// Each wait of a worker ends with one of those calls, if there is any.
class worker_pool_t::worker_t : public msg_loop_t {
public:
    explicit worker_t(workers_t& all) : all_(all) {}
    // Stopped here, while on_wait() still has its override and its fields: in the base's
    // destructor both would be gone under a running thread.
    ~worker_t() override { stop(); }

    bool wake_idle() { // which counts as busy from then on
        // The exchange lets just one poster claim this worker, so two calls posted together wake
        // two idle ones.
        const bool was_idle = is_idle_.exchange(false);
        if (was_idle)
            wake(true);
        return was_idle;
    }

private:
    void on_wait(bool begins) override {
        workers_t::current = &all_;
        // Set before the queue is looked at: in the other order, a call queued between the two
        // steps would find nobody idle and wake nobody.
        is_idle_ = begins;
        if (!begins)
            all_.run_next();
        else if (all_.has_queued()) // since all were busy
            wake_idle();
    }

    workers_t& all_;
    std::atomic<bool> is_idle_ = false;
};

worker_pool_t::workers_t::workers_t(uint32_t count) {
    // At least one, even for 0, because stop() looks at front().
    for (uint32_t i = 0; i < std::max(count, 1u); ++i)
        workers_.push_back(std::make_unique<worker_t>(*this));
}

worker_pool_t::workers_t::~workers_t() {
    stop();
    clear();
}

void worker_pool_t::workers_t::start() {
    open();
    for (uint32_t i = 0; i < workers_.size(); ++i)
        workers_[i]->start(string_format("wrk%u", i).c_str());
}

void worker_pool_t::workers_t::stop() {
    // Skipped when nothing runs, as when the destructor stops a pool again.
    if (workers_.front()->is_running())
        workers_.front()->post([this] { close(); });
    for (const auto& worker : workers_)
        worker->stop();
}

void worker_pool_t::workers_t::wake(bool /*was_empty*/) {
    // The last one that is idle: events of other processes mostly wake the first.
    std::any_of(workers_.rbegin(), workers_.rend(), [](const auto& worker) { return worker->wake_idle(); });
}

worker_pool_t::worker_pool_t(uint32_t workers) : workers_(std::make_unique<workers_t>(workers)) {
    log_write_l6(log_, "a pool with %u workers", worker_count());
}

worker_pool_t::~worker_pool_t() {
    stop();
}

void worker_pool_t::start() {
    if (is_running())
        return;
    workers_->start();
    control_.start("ctrl"); // last, because it uses the others
}

void worker_pool_t::stop() {
    control_.stop();
    workers_->stop();
}

void worker_pool_t::call(callable_t<void()> call) {
    if (is_control_thread())
        call();
    else if (is_running())
        control_.post(std::move(call));
}

bool worker_pool_t::call_wait(callable_t<void()> call) {
    if (workers_->is_current())
        log_write_l1(log_, "a worker waits for the control thread, which may be waiting for it");
    return control_.send(std::move(call));
}

bool worker_pool_t::flush() {
    return call_wait([] {});
}

dispatcher_t& worker_pool_t::workers() {
    return *workers_;
}

uint32_t worker_pool_t::worker_count() const {
    return static_cast<uint32_t>(workers_->all().size());
}

void worker_pool_t::broadcast(const callable_t<void()>& call, const callable_t<void()>& done) {
    // Counts the workers still to finish. With three it goes 2, 1, 0, and who reaches 0 runs
    // `done`; call_logged() catches what the call throws, so the count goes down all the same.
    const auto left = std::make_shared<std::atomic<uint32_t>>(worker_count());
    for (const auto& worker : workers_->all()) {
        worker->post([this, call, done, left] {
            call_logged(log_, call);
            if (--*left == 0 && done)
                done();
        });
    }
}

} // namespace base
