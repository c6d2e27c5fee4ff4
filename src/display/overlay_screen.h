#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/system/clocks.h"
#include "base/system/geometry.h"
#include "base/threads/msg_port.h"
#include "base/threads/timers.h"
#include "display/x_dispatcher.h"

namespace app {

class overlay_window_t;

// What all overlay windows of this process share: it keeps them above the others, and off those on which
// nobody may draw, and knows whether they can be transparent.
//
// Viewers decide how much is painted, and compositing managers answer by painting everything anew. So the
// windows have a thread and a connection of their own: no key waits for them.
class overlay_screen_t {
public:
    explicit overlay_screen_t(x_dispatcher_t& x11); // their thread; it outlives this
    ~overlay_screen_t();

    x_dispatcher_t& x11() const { return x11_; }

    // Whether a compositing manager mixes what windows show. Any thread.
    bool is_composited() const { return is_composited_; }
    // Called there whenever that has changed. Any thread, without a lock.
    void add_listener(callable_t<void()> listener);
    void remove_listener(const void* bound_object); // it isn't running any more when this returns

    void keep_clear(unsigned long window, bool on); // what can be seen of it. Any thread

private:
    friend class overlay_window_t;
    void add(overlay_window_t& window);
    void remove(overlay_window_t& window);

    void on_selection(_XEvent& event);
    void on_windows(_XEvent& event);
    void look();
    std::vector<rect_t> find_clear_places() const;
    void raise();
    std::vector<unsigned long> windows_above() const;

    const log_source_t log_{"overlay screen"};
    x_dispatcher_t& x11_;
    std::atomic<bool> is_composited_ = false;
    unsigned long compositor_atom_ = 0, opacity_atom_ = 0, state_atom_ = 0;
    int selection_event_ = 0;

    // Only their thread touches what follows.
    std::vector<callable_t<void()>> listeners_;
    std::vector<overlay_window_t*> shown_; // from below
    std::vector<unsigned long> clear_windows_;
    std::vector<rect_t> clear_places_;
    std::vector<unsigned long> above_; // that have stayed above the overlays, though these were raised
    uint32_t raises_ = 0;              // lately
    stopwatch_t since_raises_;
    stopwatch_t since_look_;
    bool is_looking_soon_ = false;
    timer_thread_t timer_, next_raise_;
    msg_port_t port_;
};

} // namespace app
