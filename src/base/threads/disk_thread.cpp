#include "base/threads/disk_thread.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <system_error>
#include <thread>

#include "base/errors/call_logged.h"
#include "base/threads/thread.h"

namespace base {

namespace {

constexpr int most_threads = 200; // of a process. Only hanging disks, or somebody hostile, bring so many
constexpr std::chrono::seconds longest_rest{1};

std::atomic<int> threads = 0;

} // namespace

struct disk_thread_t::state_t {
    explicit state_t(rest_t its_rest) : rest(its_rest) {}

    const log_source_t log{"disk thread"};
    const rest_t rest;
    std::mutex mutex; // guards what follows
    std::condition_variable has_news;
    std::deque<callable_t<void()>> calls;
    bool has_thread = false;
    bool is_over = false;

    void run() {
        set_current_thread_name("files");
        std::unique_lock lock(mutex);
        const auto is_wanted = [this] { return is_over || !calls.empty(); };
        for (;;) {
            if (rest == rest_t::ends_thread)
                has_news.wait_for(lock, longest_rest, is_wanted);
            else
                has_news.wait(lock, is_wanted);
            if (calls.empty()) {
                has_thread = false;
                return;
            }
            callable_t<void()> call = std::move(calls.front());
            calls.pop_front();
            lock.unlock();
            call_logged(log, call);
            call = {}; // what it owns goes here, too
            lock.lock();
        }
    }
};

disk_thread_t::disk_thread_t(rest_t rest) : state_(std::make_shared<state_t>(rest)) {}

disk_thread_t::~disk_thread_t() {
    const std::lock_guard guard(state_->mutex);
    state_->is_over = true;
    state_->has_news.notify_one();
}

bool disk_thread_t::post(callable_t<void()> call) {
    const std::lock_guard guard(state_->mutex);
    if (!state_->has_thread) {
        if (++threads > most_threads) {
            --threads;
            log_write_l4(state_->log, "%i threads wait for disks already", most_threads);
            return false;
        }
        try {
            std::thread([state = state_]() mutable {
                state->run();
                state = nullptr;
                --threads;
            }).detach();
        } catch (const std::system_error&) {
            --threads;
            return false;
        }
        state_->has_thread = true;
    }
    state_->calls.push_back(std::move(call));
    state_->has_news.notify_one();
    return true;
}

} // namespace base
