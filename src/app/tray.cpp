// The program's icon beside the clock, for as long as there is a service. It also tells that who sits there.

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <optional>

#include "app/roles.h"
#include "app/tray_records.h"
#include "app/window_process.h"
#include "base/system/user.h"
#include "config/program_texts.h"
#include "desktop/bus_thread.h"
#include "desktop/login_manager.h"
#include "desktop/privacy_wallpaper.h"
#include "roster/identity_reporter.h"
#include "services/found_proxies.h"
#include "ui/toolkit/status_icon.h"

namespace app {

namespace {

// Other desktops than that at the screen, as with VNC, are seen all the time.
bool is_seen() {
    const auto screen = active_login_session();
    const char* const seat = std::getenv("XDG_SEAT");
    return !seat || !*seat || (screen && screen->user_id == getuid());
}

class tray_t {
public:
    tray_t(const installation_t& installation, const config_store_t& settings, lasting_sender_t& service,
           gtk_thread_t& ui)
        : installation_(installation), service_(service), ui_(ui),
          icon_(window_title(settings), {this, &tray_t::open_window},
                {{.text = tr("kl.ctrl.new_connection"),
                  .drawing = {"monitor_plus"},
                  .chosen = {this, &tray_t::open_window}},
                 {.text = tr("kl.ctrl.quit_menu"), .drawing = {"cross"}, .chosen = {this, &tray_t::quit}}}),
          port_(ui) {
        port_.open();
    }
    ~tray_t() { port_.close(); }
    tray_t(const tray_t&) = delete;
    tray_t& operator=(const tray_t&) = delete;

private:
    // With this process's environment: on a remote desktop, another user may be at the screen.
    void open_window() { start_again(installation_, {option_of(mode::frontend)}); }
    void quit() {
        icon_.set_visible(false);
        service_.send(ipc::tray_quit_t());
        ui_.quit();
    }

    const installation_t& installation_;
    lasting_sender_t& service_;
    gtk_thread_t& ui_;
    status_icon_t icon_;
    msg_port_t port_;
    const login_session_observer_t screen_{[this] { port_.post([this] { icon_.set_visible(is_seen()); }); }};
};

} // namespace

int run_tray(const process_start_t& start, const role_t& role) {
    if (getuid() == 0 || is_system_user()) // at a login screen, nobody may open a window
        return 0;
    link_end_t link = start.arguments.silent // a service has started it, for itself
                          ? find_running_service(start.installation)
                          : find_service(start.installation);
    config_store_t settings;
    if (!link.is_valid() || !start.installation.load_settings(role.mode, role.settings, settings))
        return 1;
    bus_thread_t bus; // only now: the settings would be those of whoever is at the screen
    follow_login_sessions(bus);
    try {
        window_process_t process(start, std::move(link), settings, ipc::role_t::control);
        if (!process.connect())
            return 0; // this desktop has an icon
        gtk_thread_t& ui = process.ui;
        rescue_wallpaper();
        const identity_reporter_t identity(process.service, settings, process.pool.workers());
        const proxy_reporter_t proxies(process.service, settings);
        std::optional<tray_t> tray(std::in_place, start.installation, settings, process.service, ui);
        msg_port_t port(ui);
        port.open();
        const config_observer_t language(settings, string_array_t{"kl.ui.lang", "kl.ui.lang.auto"}, [&] {
            port.post([&] {
                set_translations(load_translations(settings));
                tray.emplace(start.installation, settings, process.service, ui);
            });
        });

        // Whoever logs in while the computer's service is still starting has one of his own, which stays for
        // as long as this icon does.
        constexpr uint32_t pause_ms = 10000;
        std::atomic<bool> is_outdated = false;
        msg_loop_t finder;
        if (!start.installation.is_system_wide && !start.arguments.silent) {
            finder.start("service");
            finder.set_periodic(pause_ms, [&] {
                if (!has_better_service(start.installation))
                    return;
                is_outdated = true;
                ui.quit();
            });
        }
        ui.run();
        finder.stop();
        if (is_outdated)
            start_newer(start.installation, {"--tray"});
        return 0;
    } catch (const exception_t& exception) {
        std::fprintf(stderr, "%s\n", exception.what());
        return 1;
    }
}

} // namespace app
