#pragma once

#include <atomic>

#include "base/names.h"
#include "base/threads/msg_port.h"
#include "base/threads/waitable.h"
#include "config/setting.h"

namespace app {

// Puts a plain colour or another picture behind the desktop while somebody else sees it, where its user wants
// that. Before the first change, what he had is written to a file. While this process lives it holds a lock
// on that; without one, the file is what a killed process has left.
//
// The desktop's settings are read and written on the thread of the windows. All operations may be called on
// any thread.
class privacy_wallpaper_t {
public:
    privacy_wallpaper_t(config_store_t& settings, dispatcher_t& ui);
    ~privacy_wallpaper_t(); // the user has his own again

    bool will_change() const; // once somebody sees the desktop
    void set_seen(bool on);   // whether somebody sees the desktop

private:
    bool is_wanted() const; // by the settings
    void apply();
    void replace();
    void restore();

    const log_source_t log_{"privacy wallpaper"};
    fd_handle_t saved_; // what the user had; only for the thread of the windows, as the next one
    bool is_seen_ = false;
    msg_port_t ui_;
    setting_t<uint32_t> mode_;
    setting_t<color_t> color_;
    setting_t<string_t> path_;
};

// Gives the user the wallpaper back that a killed process has replaced. It does nothing where there is none,
// or the process lives. It may have to read files first.
void rescue_wallpaper();

} // namespace app
