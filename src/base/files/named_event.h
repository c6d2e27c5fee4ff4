#pragma once

#include "base/containers/array.h"
#include "base/files/named_mutex.h"
#include "base/threads/locks.h"
#include "base/threads/waitable.h"

namespace base {

// Wakes a thread of another process, which waits for it in a poller:
//
//   signal() ──"*"──> /tmp/SCOPE_NAME_subevt_0 ──> poller, slot 0
//                     /tmp/SCOPE_NAME_subevt_1 ──> poller, slot 1
//
// Each signal wakes one slot, the first whose pipe has room, and each is reported by itself. A process has
// one slot, and one for each worker when the event is registered on a pool. The pipes stay in the directory.
class named_event_t : public waitable_t {
public:
    named_event_t() = default;
    explicit named_event_t(const ipc_object_name_t& name) { open(name); }

    bool open(const ipc_object_name_t& name);
    void close();
    void signal();

    int fd() const override { return fd_for(0); }
    int fd_for(uint32_t slot) const override;
    void acknowledge(uint32_t slot) override;
    void set_slot_count(uint32_t count) override; // never fewer than before

private:
    void add_slots(uint32_t count);

    log_source_t log_{"named_event"};
    ipc_object_name_t name_{"unknown"};
    mutable mutex_t mutex_;
    array_t<fd_handle_t> slots_;
};

} // namespace base
