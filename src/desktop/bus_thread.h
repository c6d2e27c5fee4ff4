#pragma once

#include "base/names.h"
#include "base/threads/dispatcher.h"
#include "base/threads/thread.h"

using GCancellable = struct _GCancellable;
using GMainContext = struct _GMainContext;

namespace app {

// The thread "bus", one in each process: what D-Bus does, or keeps waiting, happens there.
//
//   bus_thread_t bus;
//   follow_login_sessions(bus);                                      // login_manager.h
//   lock_screen(bus, [this](bool is_locked) { port_.post(...); });   // screen_lock.h
//
// Reports come on this thread: they post, and never wait. It ends after its duties. Questions that are still
// open then are reported as refused.
class bus_thread_t : public dispatcher_t {
public:
    bus_thread_t();
    ~bus_thread_t() override;
    bus_thread_t(const bus_thread_t&) = delete;
    bus_thread_t& operator=(const bus_thread_t&) = delete;

    bool is_current() const override { return thread_.is_self(); }

    GCancellable* end() const { return end_; } // cancelled when the thread ends

    // What must be done, even if the process is about to end. Made and destroyed on the thread, within
    // seconds.
    class duty_t {
    public:
        explicit duty_t(bus_thread_t& bus) : bus_(bus) { ++bus_.duties_; }
        ~duty_t() { --bus_.duties_; }
        duty_t(const duty_t&) = delete;
        duty_t& operator=(const duty_t&) = delete;

    private:
        bus_thread_t& bus_;
    };

private:
    friend class bus_waiter_t;
    void wake(bool was_empty) override;
    void run();
    bool goes_on() const { return !is_ending_ || duties_ > 0; }

    GMainContext* const context_;
    GCancellable* const end_;
    bool is_ending_ = false;
    uint32_t duties_ = 0;
    uint32_t waiters_ = 0; // the thread ends after the last of them
    thread_t thread_{callable_t<void()>(this, &bus_thread_t::run)};
};

} // namespace app
