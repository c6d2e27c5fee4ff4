#include "actor/call_queue.h"

#include <utility>

#include "actor/fiber.h"
#include "base/errors/call_logged.h"

namespace fiber {

void call_queue_t::post(callable_t<void()> call) {
    {
        const std::lock_guard guard(mutex_);
        if (is_closed_)
            return;
        calls_.push_back(std::move(call));
        if (calls_.size() > 1)
            return; // whoever posted the first one wakes the thread
    }
    wakeup_.signal();
}

bool call_queue_t::is_empty() const {
    const std::lock_guard guard(mutex_);
    return calls_.empty();
}

std::vector<callable_t<void()>> call_queue_t::take() {
    const std::lock_guard guard(mutex_);
    return std::exchange(calls_, {});
}

void call_queue_t::close() {
    std::vector<callable_t<void()>> dropped; // not under the lock: what they hold may post when it goes
    const std::lock_guard guard(mutex_);
    is_closed_ = true;
    dropped.swap(calls_);
}

void call_guarded(const log_source_t& log, const callable_t<void()>& call) {
    call_logged(log, [&] {
        try {
            if (call)
                call();
        } catch (const quit_exception_t&) {
            log_write_l6(log, "unwound");
        }
    });
}

} // namespace fiber
