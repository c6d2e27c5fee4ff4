#pragma once

#include <atomic>
#include <cstdint>
#include <set>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/threads/timers.h"
#include "display/x_dispatcher.h"

namespace app {

// The one clock of the local user's activity: when he last touched a real keyboard, mouse or touchscreen.
// What viewers do here doesn't count.
//
// All operations may be called on any thread, without a lock.
class local_input_monitor_t {
public:
    static constexpr uint32_t idle_after_ms = 2000;

    explicit local_input_monitor_t(x_dispatcher_t& x11); // which outlives it. At first the user is idle.
    ~local_input_monitor_t();

    bool is_idle() const; // for two seconds

    // Whether a viewer has to wait. Never where kl.security.override_local_keyboard and _mouse say so.
    bool is_keyboard_busy() const { return !override_keyboard_ && !is_idle(); }
    bool is_mouse_busy() const { return !override_mouse_ && !is_idle(); }
    void set_overrides(bool keyboard, bool mouse);

    void set_blocked(bool on); // while the devices are blocked, what they tell doesn't count

    // Called on "x11" when the user begins to be active, and when he is idle again.
    using listener_t = callable_t<void(bool is_idle)>;
    void add_listener(listener_t listener);
    void remove_listener(const void* bound_object); // it isn't running any more when this returns

private:
    void on_event(_XEvent& event);
    void on_timer();
    void tell(bool is_idle);
    void find_devices();

    x_dispatcher_t& x11_;
    std::atomic<uint64_t> last_ms_ = 0; // 0 before he has done anything
    std::atomic<bool> is_blocked_ = false;
    std::atomic<bool> override_keyboard_ = false, override_mouse_ = false;

    // Only "x11" touches what follows.
    std::set<uint32_t> real_devices_;
    std::vector<listener_t> listeners_;
    bool told_idle_ = true;
    timer_thread_t timer_;
};

} // namespace app
