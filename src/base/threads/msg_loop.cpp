/*
 * Runs a thread that sleeps in a poller until a call is queued, a watched object is ready or the
 * periodic call is due. Changes to the watches and the period go through the same queue as posted
 * calls, so the fields they touch need no lock. A start returns once the queue is open. A stop is
 * itself a queued call, which sets the flag that ends the loop before the thread is joined.
 */
#include "base/threads/msg_loop.h"

#include <algorithm>

#include "base/errors/call_logged.h"
#include "base/system/clocks.h"

namespace base {

msg_loop_t::~msg_loop_t() {
    stop();
    clear();
}

void msg_loop_t::start(const char* name) {
    if (thread_.is_running())
        return;
    if (const int32_t error = thread_.start(name))
        throw unix_exception_t(error, name);
    started_.wait();
}

void msg_loop_t::stop() {
    if (thread_.is_running())
        post([this] { is_stopping_ = true; });
    thread_.join();
}

void msg_loop_t::run() {
    is_stopping_ = false;
    open();
    started_.post();
    run_queued(); // a watch may have been removed meanwhile, and its object be gone
    poll_watches();
    while (!is_stopping_) {
        uint32_t left = 0;
        // At least 1, because 0 would wait without limit: with the call due at 1000 and the clock
        // at 1005, the difference is -5 and the wait 1 ms.
        if (interval_ms_)
            left = static_cast<uint32_t>(std::max<int64_t>(periodic_due_ - monotonic_ms(), 1));

        on_wait(true);
        const wait_result_t result = poller_.wait(left);
        on_wait(false);
        if (result == wait_result_t::signalled) {
            for (const poller_t::ready_t& ready : poller_.ready())
                serve(ready);
        }
        if (interval_ms_ && monotonic_ms() >= periodic_due_) {
            // Counted from now, so intervals that a slow call has missed aren't made up.
            periodic_due_ = monotonic_ms() + interval_ms_;
            call_logged(log_, callable_t<void()>(periodic_)); // a copy: the call may set another
        }
    }
    close();
}

void msg_loop_t::serve(const poller_t::ready_t& ready) {
    if (ready.user_data == 0) {
        // wake() signals only for a queue that was empty, so this has to drain it: a call left
        // behind would bring no new signal.
        run_queued();
        return;
    }
    const auto found = std::ranges::find(watches_, ready.user_data, &watch_t::id);
    if (found == watches_.end()) // removed by a call that ran before it
        return;
    const std::shared_ptr<watch_t> watch = *found; // the call may remove it
    if (ready.events & poll_error && !std::exchange(watch->has_failed, true))
        log_write_l5(log_, "a watched descriptor has failed or hung up");
    call_logged(log_, watch->ready);
}

// Without the thread, the change waits in the queue and is the first thing that happens on it.
void msg_loop_t::change(callable_t<void()> change) {
    // Sent as a copy, so that the call is still whole for post() when send() returns false.
    if (!send(change))
        post(std::move(change));
}

void msg_loop_t::poll_watches() {
    poller_.clear();
    poller_.add(queued_, poll_read);
    for (const auto& watch : watches_)
        poller_.add(*watch->object, poll_read, watch->id);
}

void msg_loop_t::watch_add(waitable_t& object, callable_t<void()> ready) {
    change([this, &object, ready = std::move(ready)] {
        watches_.push_back(std::make_shared<watch_t>(watch_t{&object, ++last_id_, ready}));
        poll_watches();
    });
}

void msg_loop_t::watch_remove(const waitable_t& object, const void* bound_object) {
    change([this, &object, bound_object] {
        std::vector<std::shared_ptr<watch_t>> removed; // destroyed last: that may lead back here
        for (auto& watch : watches_) {
            if (watch->object == &object && (!bound_object || watch->ready.bound_object() == bound_object))
                removed.push_back(std::move(watch));
        }
        // Those moved out above have left null pointers behind.
        std::erase(watches_, nullptr);
        poll_watches();
    });
}

void msg_loop_t::set_periodic(uint32_t interval_ms, callable_t<void()> call) {
    change([this, interval_ms, call = std::move(call)] {
        interval_ms_ = call ? interval_ms : 0;
        periodic_ = call;
        periodic_due_ = monotonic_ms() + interval_ms;
    });
}

} // namespace base
