#include "base/threads/locks.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <unordered_map>
#include <vector>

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

struct call_guard_t::state_t {
    struct call_t {
        std::thread::id thread;
        uint64_t number;
    };

    std::mutex mutex;
    std::condition_variable left;
    std::vector<call_t> inside;
    uint64_t last_number = 0;
    bool is_closed = false;

    // The guard for which each waiting thread waits; it is needed until the very end of the process. This
    // lock is taken before that of a guard.
    static inline std::mutex waits_mutex;
    static inline auto& waits = *new std::unordered_map<std::thread::id, state_t*>;

    std::vector<call_t> calls_of_others(std::thread::id self) {
        const std::lock_guard guard(mutex);
        std::vector<call_t> calls = inside;
        std::erase_if(calls, [self](const call_t& call) { return call.thread == self; });
        return calls;
    }

    // Whether a thread waits for another one, directly or over others.
    static bool waits_for(std::thread::id waiting, std::thread::id other) {
        const auto wait = waits.find(waiting);
        return wait != waits.end() &&
               std::ranges::any_of(wait->second->calls_of_others(waiting), [other](const call_t& call) {
                   return call.thread == other || waits_for(call.thread, other);
               });
    }
};

call_guard_t::call_guard_t() : state_(std::make_shared<state_t>()) {}

call_guard_t::running_t call_guard_t::enter() const {
    const std::lock_guard guard(state_->mutex);
    if (state_->is_closed)
        return running_t(nullptr);
    state_->inside.push_back({std::this_thread::get_id(), ++state_->last_number});
    return running_t(state_);
}

call_guard_t::running_t::~running_t() {
    if (!state_)
        return;
    const std::lock_guard guard(state_->mutex);
    auto& inside = state_->inside;
    const auto newest = std::ranges::find(
        inside.rbegin(), inside.rend(), std::this_thread::get_id(), &state_t::call_t::thread);
    inside.erase(std::next(newest).base());
    state_->left.notify_all();
}

void call_guard_t::refuse() {
    const std::lock_guard guard(state_->mutex);
    state_->is_closed = true;
}

void call_guard_t::wait() const {
    const std::shared_ptr<state_t> state = state_; // this guard may go away with its object
    const std::thread::id self = std::this_thread::get_id();

    std::unique_lock waits_lock(state_t::waits_mutex);
    std::vector<state_t::call_t> awaited = state->calls_of_others(self);
    std::erase_if(awaited,
                  [self](const state_t::call_t& call) { return state_t::waits_for(call.thread, self); });
    if (awaited.empty())
        return;
    state_t::waits[self] = state.get();
    waits_lock.unlock();

    std::unique_lock lock(state->mutex);
    state->left.wait(lock, [&] {
        constexpr auto number = &state_t::call_t::number;
        return std::ranges::find_first_of(state->inside, awaited, {}, number, number) == state->inside.end();
    });
    lock.unlock();

    waits_lock.lock();
    state_t::waits.erase(self);
}

} // namespace base
