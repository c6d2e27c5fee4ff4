#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "base/names.h"
#include "base/system/clocks.h"
#include "base/threads/timers.h"
#include "display/cursor_shape.h"
#include "display/screen_layout.h"
#include "input/keyboard_layout.h"
#include "input/local_input_monitor.h"
#include "input/pointer_recorder.h"

namespace app {

// What a viewer needs of this desktop beside its picture. All are called on "x11".
class desktop_state_listener_t {
public:
    virtual ~desktop_state_listener_t() = default;

    virtual void cursor_changed(const ref_ptr<cursor_shape_t>& cursor) = 0;
    virtual void pointer_changed(point_t place,
                                 bool is_idle) = 0;   // on the X screen; whether its user is idle
    virtual void layout_changed(uint32_t number) = 0; // as in keyboard_layout.h
    virtual void active_monitor_changed(const string_t& name) = 0; // the one with the active window
};

// Tells the viewers' sessions of it. X reports each change; then this looks, at most 120 times a second. On a
// still desktop nothing runs.
//
// All operations may be called on any thread, without a lock.
class desktop_state_watch_t {
public:
    enum class pointer_mode_t { never, always, while_active }; // when the pointer's place is told

    desktop_state_watch_t(screen_t& screen, local_input_monitor_t& local_input); // which outlive it
    ~desktop_state_watch_t();

    void add_listener(desktop_state_listener_t& listener);    // it is told everything at once
    void remove_listener(desktop_state_listener_t& listener); // none of its calls runs any more
    void request_notify();                                    // all are told everything anew

    void set_pointer_mode(pointer_mode_t mode);

private:
    enum changes_t : uint32_t { cursor = 1, pointer = 2, window = 4, layout = 8, everything = 15 };

    void on_xinput(_XEvent& event);
    void on_property(_XEvent& event);
    void on_configure(_XEvent& event);
    void look_soon(uint32_t changes);
    void look();
    void find_pointer();
    void find_active_monitor();
    void tell(desktop_state_listener_t& listener, uint32_t changes) const;

    screen_t& screen_;
    x_dispatcher_t& x11_;
    local_input_monitor_t& local_input_;
    int cursor_event_ = 0;
    unsigned long active_window_atom_ = 0;

    // Only "x11" touches what follows.
    std::vector<desktop_state_listener_t*> listeners_;
    pointer_mode_t pointer_mode_ = pointer_mode_t::never;
    std::unique_ptr<pointer_recorder_t> moves_; // while anybody is told of the pointer
    uint32_t changes_ = 0;                      // to be looked at
    bool is_waiting_ = false;
    stopwatch_t last_look_;
    timer_thread_t timer_;

    ref_ptr<cursor_shape_t> cursor_;
    point_t pointer_;
    bool is_idle_ = true;
    uint32_t layout_ = 0;
    unsigned long active_window_ = 0;
    string_t active_monitor_;
    std::unique_ptr<keyboard_layout_watch_t> layout_watch_;
};

} // namespace app
