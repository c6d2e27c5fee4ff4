#include "feature/shared_desktop.h"

#include <algorithm>

#include "desktop/login_manager.h"
#include "desktop/screen_lock.h"

namespace app {

shared_desktop_t::shared_desktop_t(config_store_t& settings, dispatcher_t& ui,
                                   callable_t<void(const taken_t&)> tell_service, bool may_be_dark)
    : blocker(x11, local_input,
              [this](const std::vector<uint32_t>& devices) {
                  taken_.devices = devices;
                  this->tell_service();
              }),
      dark_screen(
          screen,
          [this](bool is_dark) {
              taken_.is_dark = is_dark;
              this->tell_service();
          },
          may_be_dark),
      tell_service_(std::move(tell_service)), frame_(settings, overlays, screen), wallpaper_(settings, ui),
      x11_port_(x11), uses_damage_(settings, layer_id_t::none, "kl.image.use_xdamage", posted_apply()),
      widens_damage_(settings, layer_id_t::none, "kl.image.use_xdamage_hack", posted_apply()),
      overrides_keyboard_(settings, layer_id_t::none, "kl.security.override_local_keyboard", posted_apply()),
      overrides_mouse_(settings, layer_id_t::none, "kl.security.override_local_mouse", posted_apply()) {
    overlay_thread.post([] { set_current_thread_name("overlays"); });
    follow_login_sessions(bus);
    undo_fit_mode(x11); // a killed predecessor's
    injector.on_protection({&overlays, &overlay_screen_t::keep_clear});
    try {
        capture_ = std::make_unique<screen_capture_t>(screen);
    } catch (const x11_exception_t& error) {
        log_write_l4(log_, "no pictures of the screen: %S", error.message());
    }
    apply_settings();
    x11_port_.open();
    lock_port_->open();
}

shared_desktop_t::~shared_desktop_t() {
    x11_port_.close();
    lock_port_->close();
    dark_screen.end(this);
}

void shared_desktop_t::lock() {
    dark_screen.prolong(this);
    lock_screen(bus, [this, port = lock_port_](bool is_locked) {
        static const log_source_t log("screen lock");
        if (!is_locked)
            log_write_l5(log, "the screen stays open");
        port->post([this] { dark_screen.end(this); });
    });
}

callable_t<void()> shared_desktop_t::posted_apply() {
    return [this] { x11_port_.post({this, &shared_desktop_t::apply_settings}); };
}

void shared_desktop_t::apply_settings() {
    if (capture_)
        capture_->set_damage_use(uses_damage_.get(), widens_damage_.get());
    local_input.set_overrides(overrides_keyboard_.get(), overrides_mouse_.get());
}

void shared_desktop_t::repeat_taken() {
    x11_port_.post({this, &shared_desktop_t::tell_service});
}

void shared_desktop_t::tell_service() {
    if (tell_service_)
        tell_service_(taken_);
}

void shared_desktop_t::set_pointer_mode(const void* viewer, pointer_mode_t mode) {
    x11.send([&] {
        if (mode == pointer_mode_t::never)
            pointer_modes_.erase(viewer);
        else
            pointer_modes_[viewer] = mode;
        const bool is_always_wanted = std::ranges::any_of(
            pointer_modes_, [](const auto& wish) { return wish.second == pointer_mode_t::always; });
        state.set_pointer_mode(is_always_wanted         ? pointer_mode_t::always
                               : pointer_modes_.empty() ? pointer_mode_t::never
                                                        : pointer_mode_t::while_active);
    });
}

void shared_desktop_t::add_viewer(callable_t<void()> shown) {
    const bool is_first = viewers_++ == 0;
    if (is_first) {
        if (wallpaper_.will_change())
            first_sight_.begin(open_monitor({}, {}));
        frame_.set_seen(true);
        wallpaper_.set_seen(true);
    }
    first_sight_.call_when_still(std::move(shown));
    if (is_first) {
        screensaver_.suspend();
        let_screen_saver_ = hold_screen_saver(bus); // that of KDE soon forgets what the tool has said
    }
}

void shared_desktop_t::remove_viewer(const void* viewer) {
    first_sight_.forget(viewer);
    if (--viewers_ == 0) {
        screensaver_.resume();
        let_screen_saver_();
        frame_.set_seen(false);
        wallpaper_.set_seen(false);
        screen.restore_modes(); // the user may find his screen long before this process ends
    }
}

} // namespace app
