#include "app/frontend_runner.h"

#include <algorithm>
#include <utility>

#include "app/machine_description.h"
#include "app/process_launcher.h"
#include "base/system/clocks.h"
#include "feature/local_identity.h"
#include "ipc/service_socket.h"

namespace app {

frontend_runner_t::frontend_runner_t(const process_start_t& start, const role_t& role, dispatcher_t& ui,
                                     service_listener_t& listener)
    : installation_(start.installation), ui_thread_(ui), listener_(listener),
      takes_over_(role.mode == mode::accept), ui_(ui), finding_(finder_), workers_(pool_.workers()) {
    // It tells whose settings count; without one it will be the user's own.
    if (takes_over_)
        find_starting_service(installation_);
    else
        find_running_service(installation_);
    has_system_settings_ = installation_.is_system_wide;
    if (!installation_.load_settings(role.mode, role.settings, store_))
        throw construct_exception_t("The settings can't be used.");
    features_ = viewer_features({.settings = store_, .pool = pool_, .ui = ui, .x11 = x11_});
    disk_.start("disk");
    store_.save_on(disk_);
    pool_.start();
    finder_.start("service");
    identity_.emplace(lasting_, store_, pool_.workers());
    proxies_.emplace(lasting_, store_);
    account_.emplace(lasting_, store_, ui);
    invitations_.emplace(
        lasting_, store_, ui, callable_t<void()>(&listener, &service_listener_t::on_invitations));
}

frontend_runner_t::~frontend_runner_t() {
    ending_.request_stop();
    ui_.close();
    workers_.close();
    finding_.close();
    finder_.stop();
    identity_.reset();
    proxies_.reset();
    invitations_.reset();
    account_.reset();
    for (const layer_id_t layer : {layer_id_t::user, layer_id_t::system, layer_id_t::service})
        store_.save(layer); // what the windows have left, while the others can be told
    lasting_.set_service(nullptr);
    service_.reset();
    pool_.stop();
}

void frontend_runner_t::start() {
    ui_.open();
    finding_.open();
    workers_.open();
    finding_.post([this] { find(); });
}

session_t::surroundings_t frontend_runner_t::surroundings() {
    return {.pool = pool_,
            .ui = ui_thread_,
            .x11 = x11_,
            .settings = store_,
            .features = features_,
            .open_link =
                [this](const auto& then) {
                    finding_.post([this, then] {
                        find(true);
                        then(service_ ? connect_to_service(
                                            installation_.service_folder(installation_.is_system_wide))
                                      : link_end_t());
                    });
                },
            .owner = [this] { return local_identity(store_); }};
}

// The computer's own service comes again by itself.
link_end_t frontend_runner_t::wait_for_service(bool is_called) {
    constexpr uint32_t pause_ms = 50;
    // Only a look, where it has been waited for in vain, and nobody calls.
    const uint32_t patience_ms = pause_ms_ && !is_called ? pause_ms : 60000;
    for (uint32_t waited_ms = 0; waited_ms < patience_ms && !ending_.stop_requested();
         waited_ms += pause_ms) {
        link_end_t found = find_running_service(installation_);
        if (found.is_valid())
            return found;
        if (has_newer_service(installation_, true))
            return {};
        sleep_ms(pause_ms);
    }
    return {};
}

void frontend_runner_t::find(bool is_called) {
    if (service_ && service_->channel().is_connected())
        return;
    finder_.clear_periodic();
    lasting_.set_service(nullptr);
    service_.reset();
    link_end_t end = std::exchange(takes_over_, false) ? find_starting_service(installation_) : link_end_t();
    if (!end.is_valid() && has_system_settings_)
        end = wait_for_service(is_called);
    if (!end.is_valid() && !newer_program().is_empty())
        return tell([=](service_listener_t& listener) { listener.on_other_installation(is_called); });
    if (!end.is_valid() && !has_system_settings_)
        end = find_service(installation_, ending_.get_token());
    if (!end.is_valid())
        return find_later();
    if (installation_.is_system_wide != has_system_settings_)
        return tell([=](service_listener_t& listener) { listener.on_other_installation(is_called); });

    service_ = std::make_unique<service_client_t>(
        installation_, pool_, std::move(end), store_, ipc::role_t::frontend);
    add_handlers(*service_);
    if (!service_->start()) {
        log_write_l4(log_, "the service doesn't greet this process");
        service_.reset();
        return find_later();
    }
    pause_ms_ = 0;
    if (!has_system_settings_)
        finder_.set_periodic(10000, {this, &frontend_runner_t::look_for_common});
    lasting_.set_service(&service_->channel());
    tell([](service_listener_t& listener) { listener.on_service(true); });
    workers_.post([this] {
        auto record = make_ref<ipc::describe_machine_t>();
        record->machine = describe_machine(x11_);
        finding_.post([this, record] {
            if (service_)
                service_->channel().send(*record);
        });
    });
}

void frontend_runner_t::look_for_common() {
    if (!has_better_service(installation_))
        return;
    finder_.clear_periodic();
    tell([](service_listener_t& listener) { listener.on_other_installation(false); });
}

// Whoever only waits to be called does nothing by which it would be looked for.
void frontend_runner_t::find_later() {
    constexpr uint32_t shortest_ms = 1000, longest_ms = 60000;
    tell([](service_listener_t& listener) { listener.on_service(false); });
    pause_ms_ = std::clamp(2 * pause_ms_, shortest_ms, longest_ms);
    finder_.set_periodic(pause_ms_, [this] { find(); });
}

void frontend_runner_t::add_handlers(service_client_t& service) {
    ipc_channel_t& channel = service.channel();
    service.set_end_handler([this] {
        tell([](service_listener_t& listener) { listener.on_network(nullptr); });
        finding_.post([this] { find(); });
    });
    channel.add_handler(record_handler<ipc::network_state_t>([this](const auto& state) {
        tell([state](service_listener_t& listener) { listener.on_network(state); });
    }));
    channel.set_connect_handler([this, &channel] {
        const auto link = std::make_shared<link_end_t>(channel.accept());
        if (link->is_valid())
            tell([link](service_listener_t& listener) { listener.on_session(std::move(*link)); });
    });
}

void frontend_runner_t::tell(callable_t<void(service_listener_t&)> call) {
    ui_.post([this, call = std::move(call)] { call(listener_); });
}

} // namespace app
