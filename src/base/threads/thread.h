#pragma once

#include <atomic>
#include <cstdint>
#include <thread>

#include "base/containers/callable.h"
#include "base/errors/log.h"

namespace base {

// The one thread class. It runs its entry once for every start; started, joined and destroyed by one owner.
class thread_t {
public:
    explicit thread_t(callable_t<void()> entry) : entry_(std::move(entry)) {}
    ~thread_t() { join(); }
    thread_t(const thread_t&) = delete;
    thread_t& operator=(const thread_t&) = delete;

    // Returns 0 when the new thread runs and carries its name (15 characters at the most), 1 when it ran
    // already, and an error number when the system gives no thread.
    int32_t start(const char* name);
    void join(); // returns when the entry has; nothing where no thread was started
    bool is_running() const { return is_running_; }
    bool is_self() const; // whether the caller runs on it

private:
    log_source_t log_{"thread"};
    callable_t<void()> entry_;
    std::atomic<bool> is_running_ = false;
    std::thread thread_;
};

int32_t gettid();
uint32_t cpu_count();
uint32_t default_worker_count(); // two for each processor, 16 at the most
void set_current_thread_name(const char* name);
string_t current_thread_name();

} // namespace base
