#pragma once

#include <pthread.h>

#include "base/files/shared_memory.h"

namespace base {

// A mutex between processes. Its holder may lock it again, and must be alive: when it dies, the next one gets
// the lock and finds what it guards as the dead one left it.
//
//   const std::lock_guard guard(mutex);
class named_mutex_t {
public:
    named_mutex_t() = default;
    explicit named_mutex_t(const ipc_object_name_t& name) { open(name); }
    ~named_mutex_t() { close(); }

    bool open(const ipc_object_name_t& name); // creates it where there is none
    void close();                             // lets go of it first
    bool is_valid() const { return memory_.is_valid(); }
    bool was_created() const { return was_created_; } // by this object's last open

    int lock(); // 0, or the system's error number: then it isn't held
    int unlock();

private:
    pthread_mutex_t* mutex() const { return static_cast<pthread_mutex_t*>(memory_.data()); }

    log_source_t log_{"named_mutex"};
    shared_memory_t memory_;
    bool was_created_ = false;
    uint32_t held_ = 0; // how often, through this object; only the holder touches it
};

} // namespace base
