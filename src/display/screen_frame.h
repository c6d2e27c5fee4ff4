#pragma once

#include <memory>

#include "base/threads/msg_port.h"
#include "config/setting.h"
#include "display/overlay_window.h"
#include "display/screen_layout.h"

namespace app {

// Marks the edges of every monitor while somebody else sees them, where the user wants that. It follows the
// settings and the monitors. All operations may be called on any thread.
class screen_frame_t {
public:
    screen_frame_t(config_store_t& settings, overlay_screen_t& overlays, screen_t& screen);
    ~screen_frame_t();

    void set_seen(bool on);

private:
    callable_t<void()> posted_apply();
    void apply();

    const log_source_t log_{"screen frame"};
    overlay_screen_t& overlays_;
    screen_t& screen_;

    // Only "x11" touches these.
    bool is_seen_ = false;
    std::unique_ptr<overlay_window_t> window_;

    msg_port_t x11_port_;
    setting_t<bool> is_enabled_;
    setting_t<uint32_t> mode_;
    setting_t<color_t> color_; // its last byte is the opacity in percent
    setting_t<uint32_t> width_;
};

} // namespace app
