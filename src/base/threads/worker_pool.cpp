#include "base/threads/worker_pool.h"

#include <atomic>

#include "base/errors/call_logged.h"
#include "base/threads/msg_port.h"

namespace base {

// The calls that any worker may take.
class worker_pool_t::workers_t : public dispatcher_t {
public:
    explicit workers_t(std::shared_ptr<slot_table_t> slots);
    ~workers_t() override;

    void start();
    void stop();
    bool is_current() const override { return current == this; }
    const std::vector<std::unique_ptr<worker_t>>& all() const { return workers_; }

private:
    friend class worker_t;
    static inline thread_local const workers_t* current = nullptr;

    void wake(bool was_empty) override;

    const std::shared_ptr<slot_table_t> slots_;
    std::vector<std::unique_ptr<worker_t>> workers_;
};

class worker_pool_t::worker_t : public msg_loop_t {
public:
    worker_t(workers_t& all, uint32_t number) : msg_loop_t(number), all_(all), number_(number) {}
    ~worker_t() override { stop(); }

    using msg_loop_t::wake;

private:
    void on_wait(bool begins) override {
        workers_t::current = &all_;
        all_.slots_->set_idle(number_, false);
        if (!begins)
            return;
        all_.run_next();
        all_.slots_->set_idle(number_, true);
        if (all_.has_queued()) { // what comes later wakes an idle worker
            all_.slots_->set_idle(number_, false);
            wake(true); // the wait ends at once, but what is watched gets its turn
        }
    }

    workers_t& all_;
    const uint32_t number_;
};

worker_pool_t::workers_t::workers_t(std::shared_ptr<slot_table_t> slots) : slots_(std::move(slots)) {
    for (uint32_t i = 0; i < slots_->count(); ++i)
        workers_.push_back(std::make_unique<worker_t>(*this, i));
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
    slots_->wake_one([this](uint32_t slot) { workers_[slot]->wake(true); });
}

// An event whose signals go straight to the workers. Each wakes one, which runs the handlers of all services
// that there are for the event. The control thread adds and removes them.
class worker_pool_t::served_event_t {
public:
    served_event_t(event_t& event, worker_pool_t& pool)
        : event_(event), max_waiting_(pool.worker_count()), port_(pool.workers()) {
        port_.open();
    }
    ~served_event_t() {
        event_.remove_listener(this);
        port_.close();
        if (waiting_) // the event keeps what nobody has handled
            event_.signal();
    }

    void add(const callable_t<void()>& handler) {
        handlers_t handlers = *handlers_;
        handlers.push_back(handler);
        replace(handlers);
        if (handlers.size() == 1)
            event_.add_listener(callable_t<void()>(this, &served_event_t::on_signal));
    }

    bool remove(const void* service) { // false for the last one, with which the whole object goes
        handlers_t handlers = *handlers_;
        std::erase_if(handlers, [service](const auto& handler) { return handler.bound_object() == service; });
        if (handlers.empty())
            return false;
        replace(handlers);
        runs_.wait();
        return true;
    }

private:
    using handlers_t = std::vector<callable_t<void()>>;

    void replace(const handlers_t& handlers) {
        auto replaced = std::make_shared<const handlers_t>(handlers);
        const std::lock_guard guard(mutex_);
        handlers_.swap(replaced);
    }

    void on_signal() {
        // One run for each worker is enough: they all begin later than this signal.
        if (waiting_ == max_waiting_)
            return;
        ++waiting_;
        port_.post([this] {
            --waiting_;
            run();
        });
    }

    void run() {
        std::unique_lock lock(mutex_);
        const auto running = runs_.enter();
        const auto handlers = handlers_;
        lock.unlock();
        for (const auto& handler : *handlers)
            call_logged(log_, handler);
    }

    log_source_t log_{"service"};
    event_t& event_;
    const uint32_t max_waiting_;
    std::atomic<uint32_t> waiting_ = 0; // runs that no worker has begun
    std::mutex mutex_;
    std::shared_ptr<const handlers_t> handlers_ = std::make_shared<const handlers_t>();
    call_guard_t runs_;
    msg_port_t port_;
};

worker_pool_t::worker_pool_t(uint32_t workers)
    : slots_(std::make_shared<slot_table_t>(workers)), workers_(std::make_unique<workers_t>(slots_)) {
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
        object.set_slots(slots_);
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
