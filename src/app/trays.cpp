#include "app/trays.h"

#include <algorithm>

#include "actor/run_on.h"
#include "actor/wait.h"
#include "app/tray_records.h"
#include "base/system/user.h"
#include "desktop/process_table.h"

namespace app {

using ipc::role_t;

namespace {

// By then, a tray that was killed has ended. Who has just logged in may have no desktop yet, so one that
// fails is tried again after twice the pause each time, but not for ever.
constexpr uint32_t pause_ms = 1000, longest_pause_ms = 60000;

// Root and a login screen have none.
bool can_have_tray(uint32_t user_id) {
    return user_id != 0 && !is_system_user(user_id);
}

} // namespace

trays_t::trays_t(bool is_system_wide, dispatcher_t& workers, ipc_service_t& processes, backends_t& backends,
                 ipc_record_table_t& table)
    : is_system_wide_(is_system_wide), workers_(workers), processes_(processes), backends_(backends),
      fiber_(fiber::fiber_spawn(fiber::lasting([this] { run(); }))) {
    table.serve<ipc::tray_quit_t>(role_t::control,
                                  [this](ipc_port_t& from, const ipc::tray_quit_t&) { quit(from); });
    if (is_system_wide) {
        observer_.emplace([this] { look_soon(); });
        look_soon();
    }
}

trays_t::~trays_t() {
    observer_.reset();
    fiber_->quit();
}

bool trays_t::admit(const ipc_process_t& process) {
    constexpr role_t with_windows[] = {role_t::backend, role_t::frontend, role_t::message_window};
    const bool is_tray = process.role == role_t::control;
    if (!can_have_tray(process.user_id) ||
        (!is_tray && std::ranges::find(with_windows, process.role) == std::end(with_windows)))
        return true;
    std::optional<uint32_t> display;
    fiber::fiber_run_on(workers_, [&] {
        display = local_display(process_environment(process.handle.pid, process.user_id)["DISPLAY"]);
    });
    if (!display || !processes_.find(process.handle)) // it is at another computer, or has ended meanwhile
        return true;

    const desktop_t desktop{process.user_id, *display};
    if (is_tray && has_tray(desktop))
        return false;
    here_.insert_or_assign(process.handle.pid, process_t{process, desktop});
    if (!is_tray) {
        unwanted_.erase(desktop);
        look_soon();
    }
    return true;
}

void trays_t::on_stop(const ipc_process_t& process) {
    here_.erase(process.handle.pid);
    if (process.role == role_t::control)
        look_soon();
}

void trays_t::look_soon() {
    if (!is_asked_.exchange(true))
        fiber_->post(make_ref<look_msg_t>());
}

void trays_t::run() {
    uint32_t pause = 0; // until the next look that nobody asks for; 0 for none
    for (;;) {
        const auto asked = fiber::fiber_wait_for<look_msg_t>(pause);
        if (asked.message) {
            pause = 0;
            if (!fiber::fiber_sleep(pause_ms))
                return;
        } else if (!asked.timed_out) {
            return;
        }
        is_asked_ = false;
        const bool is_done = look();
        pause = is_done || pause >= longest_pause_ms ? 0 : std::max(2 * pause, pause_ms);
    }
}

std::optional<trays_t::desktop_t> trays_t::desktop_at(const login_session_t& screen) {
    std::optional<uint32_t> display;
    fiber::fiber_run_on(workers_, [&] { display = local_display(login_session_display(screen)); });
    return display ? std::optional(desktop_t{screen.user_id, *display}) : std::nullopt;
}

bool trays_t::has_tray(const desktop_t& desktop) const {
    return std::ranges::any_of(here_, [&](const auto& process) {
        return process.second.desktop == desktop && process.second.process.role == role_t::control;
    });
}

bool trays_t::look() {
    const auto screen = is_system_wide_ ? active_login_session() : std::nullopt;
    const bool has_user = screen && !screen->is_login_screen && can_have_tray(screen->user_id);
    const auto at_screen = has_user ? desktop_at(*screen) : std::nullopt;
    std::map<desktop_t, ipc_process_t> wanted; // by which of its processes
    for (const auto& [pid, process] : here_) {
        if (process.process.role != role_t::control)
            wanted.emplace(process.desktop, process.process);
    }
    if (at_screen) {
        wanted.try_emplace(*at_screen);
        if (std::exchange(last_login_, screen->number) != screen->number) // else he has only locked it
            unwanted_.erase(*at_screen);
    }
    std::erase_if(started_, [&](const auto& tray) { return !backends_.launcher().is_alive(tray.second); });

    bool is_done = !has_user || at_screen; // who has just logged in has no desktop yet
    for (const auto& [desktop, process] : wanted) {
        if (unwanted_.contains(desktop) || has_tray(desktop))
            continue;
        is_done = false;
        if (started_.contains(desktop))
            continue;
        const string_array_t arguments = {"--tray", "--silent"};
        started_[desktop] = process.handle.is_set() ? backends_.start_beside(process, arguments)
                                                    : backends_.start(*screen, arguments);
    }
    return is_done;
}

// The computer's service belongs to all of its users, and goes on. His own ends with his last window, and
// nobody sees his desktop any more.
void trays_t::quit(const ipc_port_t& tray) {
    if (const auto found = here_.find(tray.process().handle.pid); found != here_.end())
        unwanted_.insert(found->second.desktop);
    if (is_system_wide_)
        return;
    for (const ipc_port_t* const link : processes_.processes()) {
        if (link->process().role == role_t::backend)
            link->process().handle.terminate();
    }
}

} // namespace app
