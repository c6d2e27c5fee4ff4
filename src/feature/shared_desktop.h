#pragma once

#include <map>
#include <memory>

#include "base/names.h"
#include "base/threads/msg_port.h"
#include "config/setting.h"
#include "desktop/bus_thread.h"
#include "desktop/privacy_wallpaper.h"
#include "display/overlay_screen.h"
#include "display/screen_capture.h"
#include "display/screen_frame.h"
#include "display/screen_layout.h"
#include "display/screensaver_inhibitor.h"
#include "display/x_dispatcher.h"
#include "feature/dark_screen.h"
#include "feature/first_sight.h"
#include "input/desktop_state_watch.h"
#include "input/input_blocker.h"
#include "input/input_injector.h"
#include "input/local_input_monitor.h"

namespace app {

// This desktop, as all the viewers' sessions of a backend share it. It needs a display, and raises
// x11_exception_t without one.
class shared_desktop_t {
public:
    // What viewers have taken from the local user. The service hears of it first, on "x11", so that it can
    // give it back when this process is killed.
    struct taken_t {
        std::vector<uint32_t> devices; // by their XInput numbers
        bool is_dark = false;
    };
    using pointer_mode_t = desktop_state_watch_t::pointer_mode_t;

    // `ui` is the thread of the windows.
    shared_desktop_t(config_store_t& settings, dispatcher_t& ui,
                     callable_t<void(const taken_t&)> tell_service,
                     bool may_be_dark = dark_screen_t::is_useful());
    ~shared_desktop_t();

    bus_thread_t bus;
    x_dispatcher_t x11;
    screen_t screen{x11};
    local_input_monitor_t local_input{x11};
    x_dispatcher_t overlay_thread; // named "overlays"
    overlay_screen_t overlays{overlay_thread};
    input_injector_t injector{x11};
    desktop_state_watch_t state{screen, local_input};
    input_blocker_t blocker;
    dark_screen_t dark_screen;

    // When the pointer's place is told: this viewer's wish. Others may want more.
    void set_pointer_mode(const void* viewer, pointer_mode_t mode);

    bool has_pictures() const { return capture_ != nullptr; }
    std::unique_ptr<frame_consumer_t> open_monitor(const string_t& name, callable_t<void()> notify) {
        return capture_ ? capture_->create_consumer(name, std::move(notify)) : nullptr;
    }

    void repeat_taken(); // to the service
    void lock();         // the screen. Dark monitors stay so until it is locked

    // What follows is for the control thread.
    // While there is one, the screen saver stays away, and the desktop looks as its user wants others to see
    // it. `shown` is called when it does; it only posts.
    void add_viewer(callable_t<void()> shown);
    void remove_viewer(const void* viewer); // to which that call is bound

private:
    void tell_service();
    callable_t<void()> posted_apply();
    void apply_settings();

    const log_source_t log_{"shared desktop"};
    const callable_t<void(const taken_t&)> tell_service_;
    taken_t taken_;                                       // only "x11" touches these two
    std::map<const void*, pointer_mode_t> pointer_modes_; // but for those who never want it
    std::unique_ptr<screen_capture_t> capture_;
    screensaver_inhibitor_t screensaver_{x11};
    callable_t<void()> let_screen_saver_;
    screen_frame_t frame_;
    privacy_wallpaper_t wallpaper_;
    first_sight_t first_sight_;
    uint32_t viewers_ = 0;

    msg_port_t x11_port_;
    // For a report of `bus`, which ends last.
    const std::shared_ptr<msg_port_t> lock_port_{std::make_shared<msg_port_t>(x11)};
    setting_t<bool> uses_damage_, widens_damage_, overrides_keyboard_, overrides_mouse_;
};

} // namespace app
