#include "app/trays.h"

#include <algorithm>

#include "actor/wait.h"
#include "app/tray_records.h"

namespace app {

using ipc::role_t;

namespace {

// By then, a tray that was killed has ended, and who has just logged in has a panel. One that crashes each
// time isn't started more often, either.
constexpr uint32_t pause_ms = 1000;

} // namespace

trays_t::trays_t(bool is_system_wide, ipc_service_t& processes, backends_t& backends,
                 ipc_record_table_t& table)
    : is_system_wide_(is_system_wide), processes_(processes), backends_(backends),
      fiber_(fiber::fiber_spawn([this] { run(); })) {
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

void trays_t::on_start(const ipc_process_t& process) {
    if (process.role == role_t::control)
        return;
    unwanted_.reset();
    look_soon();
}

void trays_t::on_stop(const ipc_process_t& process) {
    if (process.role == role_t::control)
        look_soon();
}

void trays_t::look_soon() {
    if (!is_asked_.exchange(true))
        fiber_->post(make_ref<look_msg_t>());
}

void trays_t::run() {
    while (fiber::fiber_receive() && fiber::fiber_sleep(pause_ms)) {
        is_asked_ = false;
        look();
    }
}

std::optional<login_session_t> trays_t::screen() const {
    if (is_system_wide_)
        return active_login_session();
    const bool is_used = std::ranges::any_of(processes_.processes(), [](const ipc_port_t* link) {
        return link->process().role != role_t::control;
    });
    const login_session_t own = own_login_session();
    return is_used && !own.display.is_empty() ? std::optional(own) : std::nullopt;
}

void trays_t::look() {
    const auto screen = this->screen();
    if (screen != unwanted_)
        unwanted_.reset();
    if (!screen || screen->is_login_screen || screen->user_id == 0 || unwanted_ ||
        backends_.launcher().is_alive(started_))
        return;
    const bool has_tray = std::ranges::any_of(processes_.processes(), [&](const ipc_port_t* link) {
        const ipc_process_t& process = link->process();
        return process.role == role_t::control && process.user_id == screen->user_id &&
               (!is_system_wide_ || process.login_session == screen->number ||
                process.login_session == UINT32_MAX);
    });
    if (!has_tray)
        started_ = backends_.start(*screen, {"--tray", "--silent"});
}

// The computer's service belongs to all of its users, and goes on. His own ends with his last window, and
// nobody sees his desktop any more.
void trays_t::quit(const ipc_port_t& tray) {
    const auto screen = this->screen();
    if (screen && screen->user_id == tray.process().user_id)
        unwanted_ = screen;
    if (is_system_wide_)
        return;
    for (const ipc_port_t* const link : processes_.processes()) {
        if (link->process().role == role_t::backend)
            link->process().handle.terminate();
    }
}

} // namespace app
