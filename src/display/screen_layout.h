#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/system/geometry.h"
#include "base/text/string.h"
#include "display/x_dispatcher.h"

namespace app {

struct monitor_t {
    string_t name;               // "crtc_" and the number of its output
    rect_t rect;                 // its place on the X screen
    bool is_primary = false;     // as the desktop's settings have it; perhaps of none
    unsigned long output_id = 0; // 0 where RandR knows no monitor: this one is the whole screen then
    unsigned long crtc_id = 0;

    friend bool operator==(const monitor_t&, const monitor_t&) = default;
};

// The monitors of an X screen at one moment, from left to right. There is at least one.
class screen_layout_t {
public:
    // In the server's order. Without a primary monitor, the first becomes it.
    explicit screen_layout_t(std::vector<monitor_t> monitors);

    const std::vector<monitor_t>& monitors() const { return monitors_; }
    const monitor_t& primary() const { return *find({}); }
    // An empty name means the primary monitor.
    const monitor_t* find(const string_t& name) const; // null where there is none
    uint32_t index_of(const string_t& name) const;     // 0 where there is none
    const monitor_t* at(uint32_t index) const;         // null beyond the last

    friend bool operator==(const screen_layout_t&, const screen_layout_t&) = default;

private:
    std::vector<monitor_t> monitors_;
};

// The X screen with the monitors that it has now. Whoever keeps a layout, or something made from it, listens
// for the next one:
//
//   screen_t screen(x11);
//   screen.add_listener({this, [this](const screen_layout_t& layout) { ... }});
//
// All operations may be called on any thread; but for layout(), without a lock.
class screen_t {
public:
    using listener_t = callable_t<void(const screen_layout_t&)>;

    explicit screen_t(x_dispatcher_t& x11); // which outlives it
    ~screen_t();                            // with restore_modes()

    x_dispatcher_t& x11() const { return x11_; }
    screen_layout_t layout() const;

    // The listener is called on "x11": with the present layout before this returns, then with each new one.
    void add_listener(listener_t listener);
    void remove_listener(const void* bound_object); // it isn't running any more when this returns

    // Gives the monitor its largest mode for which a window of this size has room, or leaves it as it is
    // where it has none. False when there is no such monitor, or the X server refuses.
    bool fit_mode(const string_t& monitor, extent_t size);
    // Gives it back what it had before the first fit_mode(), unless its user has chosen another mode since
    // then. False when that isn't possible now.
    bool restore_mode(const string_t& monitor);
    void restore_modes(); // of all

private:
    void read_soon(_XEvent& event);
    void read();
    void forget_replaced_modes();
    void note_old_modes();

    const log_source_t log_{"screen"};
    x_dispatcher_t& x11_;
    int randr_event_base_ = -1;

    mutable std::mutex mutex_; // guards the layout
    std::unique_ptr<const screen_layout_t> layout_;

    // Only "x11" touches what follows.
    bool is_reading_soon_ = false;
    std::vector<listener_t> listeners_;
    struct modes_t {
        unsigned long old; // before the first fit_mode()
        unsigned long fitted = 0;
    };
    std::map<unsigned long, modes_t> fitted_; // by output
};

// Gives the monitors the modes back that a killed process has changed.
void undo_fit_mode(x_dispatcher_t& x11);

} // namespace app
