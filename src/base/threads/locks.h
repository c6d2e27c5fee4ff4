#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace base {

// Guards a few instructions, such as swapping a pointer. Its holder never waits, allocates or calls out, and
// never takes it twice.
class spinlock_t {
public:
    void lock();
    void unlock() { held_.store(false, std::memory_order_release); }
    bool try_lock() { return !held_.exchange(true, std::memory_order_acquire); }
    bool is_locked() const { return held_.load(std::memory_order_relaxed); }

private:
    std::atomic<bool> held_ = false;
};

// Guards longer work; its holder may lock it again. To wait under it, use std::condition_variable_any.
class mutex_t {
public:
    void lock() {
        mutex_.lock();
        ++depth_;
    }
    void unlock() {
        --depth_;
        mutex_.unlock();
    }
    bool try_lock() {
        const bool taken = mutex_.try_lock();
        depth_ += taken;
        return taken;
    }
    bool is_locked() const { return depth_ > 0; } // by any thread

private:
    std::recursive_mutex mutex_;
    std::atomic<int32_t> depth_ = 0;
};

// Hands completion from one thread to another. It may be destroyed as soon as its wait has returned.
class semaphore_t {
public:
    void post();
    void wait();
    bool timed_wait(uint32_t ms); // false when the time ran out

private:
    std::mutex mutex_;
    std::condition_variable posted_;
    uint32_t count_ = 0;
};

} // namespace base
