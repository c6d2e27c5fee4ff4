#pragma once

#include <cstdint>
#include <optional>
#include <utility>

#include "base/names.h"
#include "config/setting.h"

namespace app {

// When the view goes where the active window over there has gone, to another monitor: once the window has
// been there for a moment, and neither while the viewer moves his pointer nor back and forth.
//
// Times are those of monotonic_ms(). It belongs to one thread.
class monitor_follower_t {
public:
    // `on_change` is called on any thread, with the store locked, when the settings have changed.
    monitor_follower_t(config_store_t& settings, const callable_t<void()>& on_change);

    void set_active(int32_t monitor, uint64_t now_ms); // which has the active window; -1: not known
    void set_seen(uint8_t monitor) { seen_ = monitor; }
    void note_choice() { is_open_ = false; } // the user wants another one, until the window moves again
    void note_pointer(uint64_t now_ms) { pointer_ms_ = now_ms; }
    void set_on(bool on) { is_open_ |= !std::exchange(is_on_, on) && on; } // from now on, whatever was chosen

    // When to go there. None where the view is right as it is.
    std::optional<uint64_t> due_ms() const;
    uint8_t follow(uint64_t now_ms); // that monitor is seen now

private:
    setting_t<uint64_t> after_change_;
    setting_t<uint64_t> after_pointer_;
    setting_t<uint64_t> after_follow_;

    int32_t active_ = -1;
    int32_t seen_ = -1;
    bool is_on_ = false;
    bool is_open_ = false; // whether the user has still to be shown where the window is
    uint64_t change_ms_ = 0;
    std::optional<uint64_t> pointer_ms_;
    std::optional<uint64_t> follow_ms_;
};

} // namespace app
