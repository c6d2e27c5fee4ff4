#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>

#include "base/containers/spinlock.h"

namespace base {

// Guards longer work; its holder may lock it again. To wait under it, use std::condition_variable_any.
using mutex_t = std::recursive_mutex;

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

// Lets an object go away, or leave a list, while other threads call into it:
//
//   void store_t::notify() {
//       if (const auto running = notifications_.enter())
//           ...call the observers...
//   }
//   void store_t::remove(observer) { ...take it off the list...; notifications_.wait(); }
//   store_t::~store_t() { notifications_.close(); }
//
// Copies are one and the same guard, which lives for as long as a call that has entered.
class call_guard_t {
    struct state_t;

public:
    class [[nodiscard]] running_t {
    public:
        explicit running_t(std::shared_ptr<state_t> state = nullptr, uint64_t number = 0)
            : state_(std::move(state)), number_(number) {}
        running_t(running_t&&) = default;
        ~running_t();
        explicit operator bool() const { return state_ != nullptr; } // false when the guard was closed

    private:
        std::shared_ptr<state_t> state_;
        uint64_t number_;
    };

    call_guard_t();

    running_t enter() const;
    void refuse(); // nobody enters any more

    // Returns when the calls that other threads had entered have ended. It never waits for calls of its own
    // thread, so an object may close from inside one. Where threads would wait for each other in a circle, as
    // when two calls of an object both close it, the last of them goes on at once.
    void wait() const;

    void close() {
        refuse();
        wait();
    }

private:
    std::shared_ptr<state_t> state_;
};

} // namespace base
