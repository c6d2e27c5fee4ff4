#include "base/files/named_mutex.h"

#include <algorithm>
#include <cerrno>

namespace base {

bool named_mutex_t::open(const ipc_object_name_t& name) {
    close();
    was_created_ = false;
    const bool is_open = memory_.open_or_create(name, sizeof(pthread_mutex_t), [this] {
        // All zero: new, or its creator died before this point.
        const auto bytes = memory_.bytes();
        if (bytes.size() < sizeof(pthread_mutex_t) || std::ranges::any_of(bytes, [](uint8_t b) { return b; }))
            return;
        pthread_mutexattr_t kind;
        pthread_mutexattr_init(&kind);
        pthread_mutexattr_setpshared(&kind, PTHREAD_PROCESS_SHARED);
        pthread_mutexattr_settype(&kind, PTHREAD_MUTEX_RECURSIVE);
        pthread_mutexattr_setrobust(&kind, PTHREAD_MUTEX_ROBUST);
        pthread_mutex_init(mutex(), &kind);
        pthread_mutexattr_destroy(&kind);
        was_created_ = true;
    });
    if (is_open && memory_.size() < sizeof(pthread_mutex_t)) {
        log_write_l4(log_, "%S holds %u bytes, which is no mutex", name.full_name(), memory_.size());
        close();
    }
    return is_valid();
}

// The kernel can't tell the others that a holder died when the mutex is no longer where it was locked.
void named_mutex_t::close() {
    while (held_ > 0 && unlock() == 0) {
    }
    held_ = 0;
    memory_.close();
}

int named_mutex_t::lock() {
    if (!is_valid())
        return EINVAL;
    int result = pthread_mutex_lock(mutex());
    if (result == EOWNERDEAD) {
        log_write_l5(log_, "the mutex's holder has died");
        result = pthread_mutex_consistent(mutex());
        held_ = 0; // it may have been a thread of this process
    }
    if (result == 0)
        ++held_;
    return result;
}

int named_mutex_t::unlock() {
    if (!is_valid())
        return EINVAL;
    --held_;
    const int result = pthread_mutex_unlock(mutex());
    if (result != 0)
        ++held_;
    return result;
}

} // namespace base
