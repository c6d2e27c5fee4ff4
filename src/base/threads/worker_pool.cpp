#include "base/threads/worker_pool.h"

#include <algorithm>
#include <atomic>

#include "base/errors/call_logged.h"
#include "base/threads/msg_port.h"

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
    ~worker_t() override { stop(); }

    bool wake_idle() { // which counts as busy from then on
        const bool was_idle = is_idle_.exchange(false);
        if (was_idle)
            wake(true);
        return was_idle;
    }

private:
    void on_wait(bool begins) override {
        workers_t::current = &all_;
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
    if (workers_.front()->is_running())
        workers_.front()->post([this] { close(); });
    for (const auto& worker : workers_)
        worker->stop();
}

void worker_pool_t::workers_t::wake(bool /*was_empty*/) {
    // The last one that is idle: events of other processes mostly wake the first.
    std::any_of(workers_.rbegin(), workers_.rend(), [](const auto& worker) { return worker->wake_idle(); });
}

// An event whose signals go straight to the workers. Each wakes one, which runs the handlers of all services
// that there are for the event. The control thread adds and removes them, while none runs.
class worker_pool_t::served_event_t {
public:
    served_event_t(event_t& event, worker_pool_t& pool)
        : event_(event), max_waiting_(pool.worker_count()), port_(pool.workers()) {}
    ~served_event_t() { pause(); }

    void add(const callable_t<void()>& handler) {
        pause();
        handlers_.push_back(handler);
        go_on();
    }

    bool remove(const void* service) { // false for the last one, with which the whole object goes
        pause();
        std::erase_if(handlers_,
                      [service](const auto& handler) { return handler.bound_object() == service; });
        if (handlers_.empty())
            return false;
        go_on();
        return true;
    }

private:
    void pause() {
        event_.remove_listener(this);
        port_.close();
        if (waiting_.exchange(0)) // the event keeps what nobody has handled
            event_.signal();
    }

    void go_on() {
        port_.open();
        event_.add_listener(callable_t<void()>(this, &served_event_t::on_signal));
    }

    void on_signal() {
        // One run for each worker is enough: they all begin later than this signal.
        if (waiting_ == max_waiting_)
            return;
        ++waiting_;
        port_.post([this] {
            --waiting_;
            for (const auto& handler : handlers_)
                call_logged(log_, handler);
        });
    }

    log_source_t log_{"service"};
    event_t& event_;
    const uint32_t max_waiting_;
    std::atomic<uint32_t> waiting_ = 0; // runs that no worker has begun
    std::vector<callable_t<void()>> handlers_;
    msg_port_t port_;
};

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
    priority_worker_.start(string_format("wrk%u", worker_count()).c_str());
    priority_worker_.set_priority(2);
    control_.start("ctrl"); // last, because it uses the others
}

void worker_pool_t::stop() {
    control_.stop();
    priority_worker_.stop();
    workers_->stop();
}

void worker_pool_t::call(callable_t<void()> call) {
    if (is_control_thread())
        call();
    else if (is_running())
        control_.post(std::move(call));
}

bool worker_pool_t::call_wait(callable_t<void()> call) {
    if (workers_->is_current() || priority_worker_.is_current())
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
    const auto left = std::make_shared<std::atomic<uint32_t>>(worker_count());
    for (const auto& worker : workers_->all()) {
        worker->post([this, call, done, left] {
            call_logged(log_, call);
            if (--*left == 0 && done)
                done();
        });
    }
}

void worker_pool_t::watch_add(waitable_t& object, const callable_t<void()>& handler, served_by_t served_by) {
    if (served_by == served_by_t::priority_worker) {
        priority_worker_.watch_add(object, handler);
    } else if (served_by == served_by_t::one_worker_once) {
        worker_t& worker = *workers_->all().front();
        const void* const service = handler.bound_object();
        worker.watch_add(object, callable_t<void()>(service, [&worker, &object, service, handler] {
                             worker.watch_remove(object, service);
                             handler();
                         }));
    } else if (auto* event = dynamic_cast<event_t*>(&object)) {
        auto& served = events_[event];
        if (!served)
            served = std::make_unique<served_event_t>(*event, *this);
        served->add(handler);
    } else {
        for (const auto& worker : workers_->all())
            worker->watch_add(object, handler);
    }
}

void worker_pool_t::watch_remove(waitable_t& object, const void* service, served_by_t served_by) {
    if (served_by == served_by_t::priority_worker) {
        priority_worker_.watch_remove(object, service);
    } else if (served_by == served_by_t::one_worker_once) {
        workers_->all().front()->watch_remove(object, service);
    } else if (const auto event = events_.find(&object); event != events_.end()) {
        if (!event->second->remove(service))
            events_.erase(event);
    } else {
        for (const auto& worker : workers_->all())
            worker->watch_remove(object, service);
    }
}

} // namespace base
