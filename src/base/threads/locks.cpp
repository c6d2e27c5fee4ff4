#include "base/threads/locks.h"

#include <chrono>

#if defined(__x86_64__) || defined(__i386__)
#include <immintrin.h>
#endif

namespace base {

void spinlock_t::lock() {
    while (!try_lock()) {
        while (is_locked()) {
#if defined(__x86_64__) || defined(__i386__)
            _mm_pause();
#endif
        }
    }
}

void semaphore_t::post() {
    // Notified under the lock, so that the waiter can't destroy the semaphore while it is still in use here.
    const std::lock_guard guard(mutex_);
    ++count_;
    posted_.notify_one();
}

void semaphore_t::wait() {
    std::unique_lock lock(mutex_);
    posted_.wait(lock, [this] { return count_ > 0; });
    --count_;
}

bool semaphore_t::timed_wait(uint32_t ms) {
    std::unique_lock lock(mutex_);
    if (!posted_.wait_for(lock, std::chrono::milliseconds(ms), [this] { return count_ > 0; }))
        return false;
    --count_;
    return true;
}

} // namespace base
