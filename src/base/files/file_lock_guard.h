#pragma once

#include <sys/file.h>

#include <cerrno>

namespace base {

// Holds an exclusive lock on an open file, against other processes. Threads that share the descriptor are
// not kept apart by it.
class file_lock_guard_t {
public:
    explicit file_lock_guard_t(int fd) : fd_(fd) {
        while (flock(fd_, LOCK_EX) != 0 && errno == EINTR) {
        }
    }
    ~file_lock_guard_t() { flock(fd_, LOCK_UN); }
    file_lock_guard_t(const file_lock_guard_t&) = delete;
    file_lock_guard_t& operator=(const file_lock_guard_t&) = delete;

private:
    int fd_;
};

} // namespace base
