/*
 * Wraps std::thread so that one object can run its entry repeatedly, and offers helpers for thread
 * names and processor counts. start() returns only when the new thread has set its name, and a
 * thread-local pointer tells is_self() which object the caller runs on.
 */
#include "base/threads/thread.h"

#include <sys/prctl.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <system_error>

#include "base/threads/locks.h"

namespace base {

namespace {
thread_local const thread_t* current_thread = nullptr;
}

int32_t thread_t::start(const char* name) {
    if (is_running_)
        return 1;
    // The last run may be over but not yet joined, and assigning to a std::thread that is still
    // joinable ends the process.
    join();

    semaphore_t started;
    // Set before the thread exists, or a short entry could finish first and its false be
    // overwritten.
    is_running_ = true;
    try {
        thread_ = std::thread([this, name, &started] {
            current_thread = this;
            set_current_thread_name(name);
            started.post();
            entry_();
            is_running_ = false;
        });
    } catch (const std::system_error& error) {
        is_running_ = false;
        log_write_l4(log_, "thread %s doesn't start (%i)", name, error.code().value());
        return error.code().value();
    }
    // The new thread uses name and started, which belong to the caller, until it posts.
    started.wait();
    return 0;
}

void thread_t::join() {
    if (!thread_.joinable())
        return;
    if (is_self()) {
        log_write_l1(log_, "a thread waits for its own end");
        thread_.detach();
        return;
    }
    thread_.join();
}

bool thread_t::is_self() const {
    return current_thread == this;
}

int32_t gettid() {
    return ::gettid();
}

uint32_t cpu_count() {
    return static_cast<uint32_t>(get_nprocs());
}

uint32_t default_worker_count() {
    return std::min(2 * cpu_count(), 16u);
}

void set_current_thread_name(const char* name) {
    prctl(PR_SET_NAME, name);
}

string_t current_thread_name() {
    char name[16] = "";
    prctl(PR_GET_NAME, name);
    return name;
}

} // namespace base
