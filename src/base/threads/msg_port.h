#pragma once

#include <mutex>

#include "base/threads/dispatcher.h"

namespace base {

// How an object gets calls on the thread where it lives without being outlived by them:
//
//   class panel_t {
//       panel_t(dispatcher_t& ui) : port_(ui) { ...; port_.open(); }   // last in the constructor
//       ~panel_t() { port_.close(); ... }                              // first in the destructor
//
//       void on_progress(uint32_t percent) {                           // on any thread
//           port_.post([this, percent] { bar_.set(percent); });        // on the dispatcher's
//       }
//       msg_port_t port_;
//   };
//
// The dispatcher outlives the port, or at least its closing.
class msg_port_t {
public:
    explicit msg_port_t(dispatcher_t& target) : target_(target) {}
    ~msg_port_t() { close(); }

    bool open(); // whether it was closed

    // As those of the dispatcher. On a closed port they drop the call, and send() returns false.
    void post(callable_t<void()> call);
    bool send(callable_t<void()> call);

    // When it returns, no call that came through the port is running, will run or holds anything any more.
    // Those that wait in send() are let go. It waits for a call that is running, except on that call's own
    // thread: an object may be deleted by its own call. Calls that close each other's ports don't lock up:
    // the last to close goes on at once. But a call that waits in send() for the closing thread would.
    void close();

private:
    log_source_t log_{"port"};
    dispatcher_t& target_;
    std::mutex mutex_;
    bool is_open_ = false;
    const call_guard_t calls_;
};

} // namespace base
