#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/system/clocks.h"
#include "base/threads/timers.h"
#include "display/frame_exchange.h"

namespace app {

// Desktops fade from one wallpaper to the other. Nobody shall see the old one, so the first viewer waits
// until the screen has changed and is still again; a second at the most where nothing changes, since windows
// may cover it all.
class first_sight_t {
public:
    ~first_sight_t() { timer_.stop(); }

    void begin(std::unique_ptr<frame_consumer_t> frames); // the wallpaper changes; null: nobody can see it
    // At once where nothing changes. The call only posts.
    void call_when_still(callable_t<void()> call);
    void forget(const void* bound_object);

private:
    void look();

    std::mutex mutex_;                         // guards what follows
    std::unique_ptr<frame_consumer_t> frames_; // while it lasts
    bool has_changed_ = false;
    stopwatch_t since_begin_, since_change_;
    std::vector<callable_t<void()>> waiting_;
    posix_timer_t timer_{{this, &first_sight_t::look}};
};

} // namespace app
