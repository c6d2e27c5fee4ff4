#include "actor/scheduler.h"

#include <algorithm>
#include <new>
#include <vector>

#include "actor/call_queue.h"
#include "actor/context.h"
#include "base/errors/exception.h"
#include "base/threads/thread.h"

namespace fiber {

namespace {

using std::chrono::milliseconds;

// How long fibers may keep each other busy, or threads post calls, before all else gets its turn.
constexpr milliseconds turn{10};
constexpr milliseconds time_to_end{400};

} // namespace

scheduler_t::scheduler_t()
    : calls_(std::make_shared<call_queue_t>()), context_(std::make_unique<context_t>()) {
    poller_.add(calls_->wakeup(), poll_read);
}

scheduler_t::~scheduler_t() {
    calls_->set_own_thread();
    end_fibers();
    calls_->close();
}

uint32_t scheduler_t::run() {
    calls_->set_own_thread();
    log_write_l6(log_, "starts on thread %i", base::gettid());
    do
        step();
    while (!is_quitting_ && !(fibers_.empty() && taken_calls_.empty() && calls_->is_empty()));

    if (!fibers_.empty()) {
        log_write_l6(log_, "asks %u fibers to end", static_cast<uint32_t>(fibers_.size()));
        for (const auto& fiber : std::vector(fibers_.begin(), fibers_.end())) {
            if (!fiber->parent()) // which ends its children itself
                fiber->post(make_ref<quit_msg_t>());
        }
        run_fibers(time_to_end);
        end_fibers();
    }
    log_write_l6(log_, "ends with code %u", quit_code_.load());
    return quit_code_;
}

void scheduler_t::end_fibers() {
    if (fibers_.empty() || is_closing_)
        return;
    log_write_l4(log_, "%u fibers have to be unwound", static_cast<uint32_t>(fibers_.size()));
    is_closing_ = true;
    for (const auto& fiber : std::vector(fibers_.begin(), fibers_.end()))
        fiber->ask_to_end();
    run_fibers(time_to_end);
    for (const auto& fiber : fibers_) {
        log_write_l4(log_, "fiber %u doesn't end", fiber->id());
        fiber->state_ = fiber_t::state_t::finished; // nobody shall wait for it
    }
}

void scheduler_t::step() {
    if (!ready_.empty() || !taken_calls_.empty() || !calls_->is_empty())
        calls_->wakeup().signal(); // look what else there is, without waiting for it
    poller_.wait(next_timeout());
    run_timers();
    run_watches();
    run_calls();
    run_fibers(turn);
}

void scheduler_t::run_until_ended(const fiber_t& fiber) {
    // In a handler, whose object is still ready and would call it again, and again within that.
    const uint64_t handled = std::exchange(handled_watch_, no_watch);
    poller_.set_paused(handled, true);
    while (fiber.state() != fiber_t::state_t::finished)
        step();
    poller_.set_paused(handled, false);
    handled_watch_ = handled;
}

void scheduler_t::run_fibers(milliseconds at_most) {
    const auto end = clock_t::now() + at_most;
    for (uint32_t runs = 1; !ready_.empty() && (runs % 64 || clock_t::now() < end); ++runs) {
        fiber_t* const fiber = ready_.front();
        ready_.pop_front();
        fiber->is_ready_ = false;
        fiber->resume();
        if (fiber->state() != fiber_t::state_t::finished)
            continue;

        log_write_l7(log_, "fiber %u has ended", fiber->id());
        fiber->context_.reset();
        for (fiber_t* const joiner : fiber->joiners_) {
            joiner->is_joining_ = false;
            joiner->make_ready();
        }
        fibers_.remove(ref_ptr(fiber));
    }
}

void scheduler_t::run_calls() {
    const auto end = clock_t::now() + turn;
    for (uint32_t calls = 1; calls % 8 || clock_t::now() < end; ++calls) {
        if (taken_calls_.empty())
            std::ranges::move(calls_->take(), std::back_inserter(taken_calls_));
        if (taken_calls_.empty())
            return;
        const callable_t<void()> call = std::move(taken_calls_.front());
        taken_calls_.pop_front();
        run_call(call);
    }
}

// What wakes fibers comes by these calls. Where there is no memory for a notice, its receiver would wait for
// ever: as for one that doesn't hear of callers any more.
void scheduler_t::run_call(const callable_t<void()>& call) {
    call_guarded(log_, [&] {
        try {
            call();
        } catch (const std::bad_alloc&) {
            set_quit_code(1);
            throw;
        }
    });
}

void scheduler_t::add_fiber(const ref_ptr<fiber_t>& fiber) {
    if (!on_own_thread())
        return calls_->post([this, fiber] { add_fiber(fiber); });
    log_write_l7(
        log_, "fiber %u begins, parent %u", fiber->id(), fiber->parent() ? fiber->parent()->id() : 0);
    fibers_.push_back(fiber);
    fiber->make_ready();
}

ref_ptr<fiber_t> scheduler_t::find_child(const fiber_t& parent) const {
    const auto child =
        std::ranges::find(fibers_, &parent, [](const ref_ptr<fiber_t>& fiber) { return fiber->parent(); });
    return child == fibers_.end() ? nullptr : *child;
}

void scheduler_t::quit() {
    is_quitting_ = true;
    calls_->wakeup().signal();
    log_write_l6(log_, "is to quit"); // for which there may be no memory
}

void scheduler_t::set_quit_code(uint32_t code) {
    uint32_t stored = 0;
    if (quit_code_.compare_exchange_strong(stored, code))
        quit();
    else if (code)
        log_write_l4(log_, "quits with code %u already, not with %u", stored, code);
}

void scheduler_t::post_call(callable_t<void()> call) {
    calls_->post(std::move(call));
}

bool scheduler_t::on_own_thread() const {
    return calls_->on_own_thread();
}

timer_id_t scheduler_t::add_timer(ref_ptr<fiber_t> fiber, uint32_t ms, ref_ptr<msg_t> message) {
    const auto moment = clock_t::now() + milliseconds(ms);
    const std::lock_guard guard(timer_mutex_);
    const timer_id_t id = next_timer_id_++;
    if (!message)
        message = make_ref<timer_msg_t>(id);
    timers_.emplace(id, timer_entry_t{moment, std::move(fiber), std::move(message)});
    const auto place = timer_order_.emplace(moment, id).first;
    if (place == timer_order_.begin() && !on_own_thread())
        calls_->wakeup().signal();
    return id;
}

bool scheduler_t::cancel_timer(timer_id_t id) {
    decltype(timers_)::node_type timer; // what it holds goes after the lock
    const std::lock_guard guard(timer_mutex_);
    timer = timers_.extract(id);
    return timer && timer_order_.erase({timer.mapped().moment, id});
}

uint32_t scheduler_t::next_timeout() {
    const std::lock_guard guard(timer_mutex_);
    if (timer_order_.empty())
        return 0; // without limit
    const auto left = std::chrono::ceil<milliseconds>(timer_order_.begin()->first - clock_t::now()).count();
    return static_cast<uint32_t>(std::clamp<int64_t>(left, 1, UINT32_MAX));
}

void scheduler_t::run_timers() {
    std::vector<timer_entry_t> expired;
    {
        const auto now = clock_t::now();
        const std::lock_guard guard(timer_mutex_);
        while (!timer_order_.empty() && timer_order_.begin()->first <= now) {
            expired.push_back(std::move(timers_.extract(timer_order_.begin()->second).mapped()));
            timer_order_.erase(timer_order_.begin());
        }
    }
    for (timer_entry_t& timer : expired)
        timer.fiber->post(std::move(timer.message));
}

void scheduler_t::check_thread(std::source_location caller) const {
    if (!on_own_thread())
        log_write_l1(log_, "%s:%u calls from another thread", caller.file_name(), caller.line());
}

void scheduler_t::watch_add(waitable_t& object, uint32_t events, callable_t<void(uint32_t)> handler) {
    check_thread();
    const auto [watch, is_new] = watches_.try_emplace(&object);
    watch->second.handler = std::make_shared<const callable_t<void(uint32_t)>>(std::move(handler));
    if (is_new) {
        watch->second.number = next_watch_number_++;
        poller_.add(object, events, watch->second.number);
    }
}

void scheduler_t::watch_remove(waitable_t& object) {
    check_thread();
    if (!watches_.erase(&object))
        throw invalid_state_exception_t("The iterator doesn't point to a valid element.");
    poller_.remove(object);
}

bool scheduler_t::poll_modify(const waitable_t& object, uint32_t events, poller_t::change_t change) {
    check_thread();
    return poller_.modify(object, events, change);
}

void scheduler_t::run_watches() {
    // A copy, because a handler may end a fiber, for which the loop goes on inside the call.
    const std::vector ready(poller_.ready().begin(), poller_.ready().end());
    for (const poller_t::ready_t& object : ready) {
        const auto watch = watches_.find(object.object);
        if (watch == watches_.end() || watch->second.number != object.user_data || !*watch->second.handler)
            continue; // an earlier handler has removed it
        const auto handler = watch->second.handler;
        handled_watch_ = object.user_data;
        run_call([&] { (*handler)(object.events); });
        handled_watch_ = no_watch;
    }
}

} // namespace fiber
