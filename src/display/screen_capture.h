#pragma once

#include <memory>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/text/string.h"
#include "display/frame_exchange.h"
#include "display/screen_layout.h"

namespace app {

// Pictures of the monitors, for as many readers as like:
//
//   screen_capture_t capture(screen);
//   const auto consumer = capture.create_consumer("", [this] { port_.post(...fetch the frame...); });
//   consumer->want_frames(true);                // the first comes at once, the next after a change
//
// What changes on the screen starts the capture of just that part, 60 times a second at the most. While
// nothing changes, or no reader wants frames, nothing here runs. It has a connection to the X server and a
// thread of its own, "capture".
class screen_capture_t {
public:
    explicit screen_capture_t(screen_t& screen); // raises x11_exception_t where pictures can't be had
    ~screen_capture_t();                         // the readers hear that their monitors are no longer live

    // These on any thread, without a lock.

    // A reader of a monitor; an empty name means the one that is primary now, whose name the reader tells.
    // Null where there is no such monitor. A reader whose monitor goes is no longer live: ask for another.
    std::unique_ptr<frame_consumer_t> create_consumer(const string_t& monitor,
                                                      callable_t<void()> notify = {});

    // The settings kl.image.use_xdamage and kl.image.use_xdamage_hack. Without the X server's reports of
    // damage the whole screen is compared for each frame. `is_widened`: programs draw far beyond what is
    // reported.
    void set_damage_use(bool on, bool is_widened);

private:
    class worker_t;
    const std::unique_ptr<worker_t> worker_;
};

} // namespace app
