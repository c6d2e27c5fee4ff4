#include "app/backend_runner.h"

#include <algorithm>

#include "app/end_signal.h"
#include "base/errors/call_logged.h"
#include "base/system/memory.h"
#include "desktop/privacy_wallpaper.h"

namespace app {

namespace {

constexpr uint64_t first_session_us = 30'000'000; // whoever had this process started may have gone

} // namespace

backend_runner_t::backend_runner_t(const process_start_t& start, const role_t& role, dispatcher_t& ui,
                                   callable_t<void()> on_unused, bool may_be_dark)
    : installation_(start.installation), ui_thread_(ui), on_unused_(std::move(on_unused)), ui_(ui),
      control_(pool_.executor()), patience_([this] {
          ui_.post({this, &backend_runner_t::end_if_unused});
      }),
      next_sign_({this, &backend_runner_t::give_sign}) {
    link_end_t end = find_starting_service(start.installation);
    if (!end.is_valid())
        throw invalid_state_exception_t("no service");
    if (!start.installation.load_settings(role.mode, role.settings, store_))
        throw invalid_state_exception_t("no settings");
    pool_.start();
    const auto tell_service = [this](const shared_desktop_t::taken_t& taken) {
        ipc::blocked_devices_t record;
        for (const uint32_t device : taken.devices)
            record.devices.push(device);
        record.is_dark = taken.is_dark;
        service_->channel().send(record);
        next_sign_.start_once(1000 * uint64_t{record.has_any() ? record.sign_ms : record.rest_sign_ms});
    };
    desktop_ = std::make_unique<shared_desktop_t>(store_, ui, tell_service, may_be_dark);
    features_ = host_features(
        {.settings = store_, .pool = pool_, .ui = ui, .x11 = desktop_->x11, .desktop = desktop_.get()});
    service_ = std::make_unique<service_client_t>(
        start.installation, pool_, std::move(end), store_, ipc::role_t::backend);
    service_->channel().set_connect_handler([this] { ui_.post({this, &backend_runner_t::accept_links}); });
    service_->set_end_handler([this] {
        ui_.post([this] {
            is_service_gone_ = true;
            end_if_replaced();
        });
    });
    ui_.open();
    control_.open();
}

backend_runner_t::~backend_runner_t() {
    ui_.close();
    control_.close();
    patience_.stop();
    desktop_->x11.watch_remove(end_signal(), this);
    ui_thread_.send([this] { sessions_.clear(); });
    features_.clear();
    claim_ = nullptr;
    desktop_ = nullptr; // what it gives back is told to the service
    service_ = nullptr;
}

bool backend_runner_t::start(accept_window_t* window) {
    window_ = window;
    if (!service_->start())
        return false;
    disk_.start("disk"); // only now: what has changed before the greeting counts for the first session
    store_.save_on(disk_);
    desktop_->x11.watch_add(end_signal(), {this, [this] {
                                               desktop_->x11.watch_remove(end_signal(), this);
                                               ui_.post({this, &backend_runner_t::end_sessions});
                                           }});
    claim_ = std::make_unique<screen_claim_t>(desktop_->x11, [this] {
        ui_.post([this] {
            has_lost_screen_ = true;
            end_if_replaced();
        });
    });
    patience_.start_once(first_session_us);
    give_sign();
    return true;
}

// Through the threads that the local user needs to get his desktop back. The control thread isn't one of
// them: it may wait for a disk, or for a program that starts slowly.
void backend_runner_t::give_sign() {
    ui_.post([this] {
        desktop_->repeat_taken();
        control_.post({this, &backend_runner_t::look_for_common});
    });
}

// The program has been installed for the whole computer since then. A window that only tells who has gone
// would keep the user's own service, which would go on taking calls.
void backend_runner_t::look_for_common() {
    if (installation_.is_system_wide || is_outdated_ || !has_better_service(installation_))
        return;
    is_outdated_ = true;
    ui_.post([this] {
        if (window_ && window_->has_pages()) // else the first session is still to come
            end_if_unused();
    });
}

void backend_runner_t::accept_links() {
    while (!is_ending_) {
        link_end_t link = service_->channel().accept();
        if (!link.is_valid())
            return;
        call_logged(log_, [&] {
            sessions_.push_back(std::make_unique<accept_session_t>(
                accept_session_t::surroundings_t{.pool = pool_,
                                                 .ui = ui_thread_,
                                                 .settings = store_,
                                                 .desktop = *desktop_,
                                                 .features = features_,
                                                 .window = window_,
                                                 .on_end = {this, &backend_runner_t::on_session_end}},
                std::move(link)));
        });
    }
}

void backend_runner_t::on_session_end(accept_session_t& session) {
    std::erase_if(sessions_, [&](const auto& other) { return other.get() == &session; });
    end_if_unused();
}

// Without its service it only lives on for its window, which tells what has become of the sessions. There
// shall be one such window, and the next service starts a backend of its own.
void backend_runner_t::end_if_replaced() {
    if (!is_service_gone_ || !has_lost_screen_)
        return;
    is_ending_ = true;
    end_if_unused();
}

void backend_runner_t::end_sessions() {
    is_ending_ = true;
    for (const auto& session : sessions_)
        session->end();
    end_if_unused();
}

void backend_runner_t::end_if_unused() {
    accept_links(); // one may just have come
    if (sessions_.empty() && (is_ending_ || is_outdated_ || !window_ || !window_->has_pages()))
        on_unused_();
}

int run_backend_with(const process_start_t& start, const role_t& role, dispatcher_t& ui,
                     accept_window_t* window, bool may_be_dark) {
    keep_freed_memory();
    event_t is_unused;
    try {
        backend_runner_t runner(
            start, role, ui, [&] { is_unused.signal(); }, may_be_dark);
        if (!runner.start(window))
            return 1;
        is_unused.wait();
    } catch (const exception_t& error) {
        log_write_l4("backend", "can't start: %S", error.message());
        return 1;
    }
    return 0;
}

// A killed backend has left the local user without keyboard, mouse or light.
int unblock_input(const process_start_t& start, const role_t& role) {
    try {
        x_dispatcher_t x11;
        std::vector<uint32_t> devices;
        for (const int32_t device : start.arguments.unblock_numbers)
            devices.push_back(static_cast<uint32_t>(device));
        unblock_devices(x11, devices);
        light_screen(x11);
        undo_fit_mode(x11);
        const input_injector_t keys_and_buttons(x11); // lets go of those that are held
        config_store_t settings;
        if (start.installation.load_settings(role.mode, role.settings, settings)) // it finds the user's files
            rescue_wallpaper();
    } catch (const x11_exception_t& error) {
        log_write_l4("unblock input", "%S", error.message());
        return 1;
    }
    return 0;
}

} // namespace app
