#pragma once

#include <memory>

#include "base/processes/process.h"
#include "base/threads/event.h"

namespace base {

class msg_loop_t;

// An event that is signalled once, when a process has ended:
//
//   process_waiter_t peer_end(peer);
//   poll_service_t watcher(pool, peer_end, [this] { on_peer_gone(); });
//
// All of them share one thread, "proc", which exists while a process is watched.
class process_waiter_t : public event_t {
public:
    process_waiter_t() = default;
    explicit process_waiter_t(const process_handle_t& process) { set_process(process); }
    ~process_waiter_t() override { set_process({}); }

    // At any time, by one thread. The end of the process before isn't signalled any more.
    void set_process(const process_handle_t& process);
    const process_handle_t& process() const { return process_; }

private:
    process_handle_t process_;
    fd_handle_t end_; // readable when the process has ended
    std::shared_ptr<msg_loop_t> watcher_;
};

} // namespace base
