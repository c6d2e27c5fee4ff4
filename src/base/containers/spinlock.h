#pragma once

#include <atomic>

namespace base {

// Guards a few instructions, such as swapping a pointer. Its holder never waits, allocates or calls out, and
// never takes it twice.
class spinlock_t {
public:
    void lock();
    void unlock() { held_.store(false, std::memory_order_release); }
    bool try_lock() { return !held_.exchange(true, std::memory_order_acquire); }

private:
    std::atomic<bool> held_ = false;
};

} // namespace base
