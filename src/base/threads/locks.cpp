#include "base/threads/locks.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <unordered_map>
#include <vector>

#include "base/errors/log.h"

namespace base {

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

struct call_guard_t::state_t {
    struct call_t {
        std::thread::id thread;
        uint64_t number;
    };
    struct wait_t {
        state_t* guard;
        call_t call;
    };

    std::mutex mutex;
    std::condition_variable left;
    std::vector<call_t> inside;
    uint64_t last_number = 0;
    bool is_closed = false;

    // The call for which each waiting thread waits; never in a circle. It is needed until the very end of the
    // process. This lock is taken before that of a guard.
    static inline std::mutex waits_mutex;
    static inline auto& waits = *new std::unordered_map<std::thread::id, wait_t>;

    bool is_inside(const call_t& call) const {
        return std::ranges::count(inside, call.number, &call_t::number);
    }

    // Whether a thread waits for another one, directly or over others.
    static bool waits_for(std::thread::id waiting, std::thread::id other) {
        while (waiting != other) {
            const auto wait = waits.find(waiting);
            if (wait == waits.end())
                return false;
            const auto& [guard, call] = wait->second;
            const std::lock_guard lock(guard->mutex);
            if (!guard->is_inside(call)) // it is about to go on
                return false;
            waiting = call.thread;
        }
        return true;
    }
};

call_guard_t::call_guard_t() : state_(std::make_shared<state_t>()) {}

call_guard_t::running_t call_guard_t::enter() const {
    const std::lock_guard guard(state_->mutex);
    if (state_->is_closed)
        return running_t();
    state_->inside.push_back({std::this_thread::get_id(), ++state_->last_number});
    return running_t(state_, state_->last_number);
}

call_guard_t::running_t::~running_t() {
    if (!state_)
        return;
    const std::lock_guard guard(state_->mutex);
    std::erase_if(state_->inside, [this](const state_t::call_t& call) { return call.number == number_; });
    state_->left.notify_all();
}

void call_guard_t::refuse() {
    const std::lock_guard guard(state_->mutex);
    state_->is_closed = true;
}

void call_guard_t::wait() const {
    const std::shared_ptr<state_t> state = state_; // this guard may go away with its object
    const std::thread::id self = std::this_thread::get_id();

    std::unique_lock lock(state->mutex);
    const std::vector<state_t::call_t> calls = state->inside;
    lock.unlock();
    for (const state_t::call_t& call : calls) {
        std::unique_lock waits_lock(state_t::waits_mutex);
        if (state_t::waits_for(call.thread, self)) { // as this thread does itself
            waits_lock.unlock();
            if (call.thread != self) // a mistake: what the other call uses may be gone
                log_write_l4("threads",
                             "two calls wait for each other's end: one goes on in what may be gone");
            continue;
        }
        state_t::waits[self] = {state.get(), call};
        waits_lock.unlock();

        lock.lock();
        state->left.wait(lock, [&] { return !state->is_inside(call); });
        lock.unlock();

        waits_lock.lock();
        state_t::waits.erase(self);
    }
}

} // namespace base
