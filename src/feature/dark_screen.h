#pragma once

#include <cstdint>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/threads/timers.h"
#include "display/screen_layout.h"

namespace app {

// Makes all monitors dark while a viewer works in private. He sees the picture as it was: only the monitors'
// gamma ramps change.
//
// The old ramps are kept in a property of the root window, where they outlive this process: the next one, and
// light_screen(), give them back.
//
// All operations may be called on any thread, without a lock.
class dark_screen_t {
public:
    static bool is_useful(); // a virtual computer has nobody in front of its monitors

    using listener_t =
        callable_t<void(bool is_dark)>; // on "x11": before it gets dark, and when it is light again
    dark_screen_t(screen_t& screen, listener_t listener, bool is_allowed = is_useful());
    ~dark_screen_t(); // with light

    bool available() const { return is_available_; } // every monitor has ramps

    // Each viewer ends what he has begun. `on_lost` is called on "x11" when another program puts the
    // light on again and again: then it stays on.
    bool begin(const void* viewer, callable_t<void()> on_lost);
    void end(const void* viewer);
    void prolong(const void* holder); // where it is dark: until end(holder), too

private:
    struct viewer_t {
        const void* viewer;
        callable_t<void()> on_lost;
    };

    bool darken();
    void watch();
    void give_up();
    void light();

    const log_source_t log_{"dark screen"};
    screen_t& screen_;
    x_dispatcher_t& x11_;
    const listener_t listener_;
    bool is_available_ = false;

    // Only "x11" touches what follows.
    std::vector<viewer_t> viewers_;
    uint32_t repairs_ = 0;
    timer_thread_t timer_;
};

// Gives the monitors the light back that a killed process has taken.
void light_screen(x_dispatcher_t& x11);

} // namespace app
