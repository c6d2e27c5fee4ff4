#include "app/app_controller.h"

#include <algorithm>
#include <utility>

#include "actor/scheduler.h"
#include "actor/timer.h"
#include "actor/wait.h"
#include "app/command_line.h"
#include "base/errors/call_logged.h"
#include "desktop/login_manager.h"
#include "desktop/polkit.h"

namespace app {

using ipc::role_t;
using vorlix::close_msg_t;
using vorlix::record_msg_t;
using vorlix::vorlix_client;
using vorlix::vorlix_node;

namespace {

constexpr uint32_t unused_ms = 10000; // time to open the next window

} // namespace

app_controller_t::app_controller_t(const installation_t& installation, threads_t threads,
                                   config_store_t& settings, service_socket_t& socket, vorlix_node& node)
    : threads_(threads), settings_(settings), node_(node), processes_(socket),
      backends_(installation, threads.workers, processes_),
      relay_settings_(settings, node.client(), [this](const ipc::managed_values_t& changes) {
          const ipc::managed_settings_t record(changes);
          for (ipc_port_t* const link : processes_.processes())
              link->send(record);
      }) {
    fill_table();
    for (const service_subject_maker_t make : service_subjects())
        subjects_.push_back(make(*this, table_));
    settings_.set_layer_changed(
        [fiber = fiber_](layer_id_t layer) { fiber->post(make_ref<layer_saved_msg_t>(layer)); });
}

app_controller_t::~app_controller_t() {
    fiber_->quit_children();
    settings_.set_layer_changed({});
}

void app_controller_t::fill_table() {
    table_.serve<ipc::settings_changed_t>(
        ipc_sender_t::anybody, [this](ipc_port_t& from, const ipc::settings_changed_t& changed) {
            const bool is_own =
                !processes_.may_send(from.process(), ipc_sender_t::root); // no other file is theirs
            if (is_own && changed.layer != layer_id_t::user)
                return log_write_l5(log_, "%S can't have changed the settings", from.process().to_string());
            settings_.reload(changed.layer);
            on_layer_changed(changed.layer, &from);
        });
    table_.serve<ipc::describe_machine_t>(
        ipc_sender_t::user_at_screen,
        [this](ipc_port_t& /*from*/, const ipc::describe_machine_t& description) {
            node_.client()->report_machine(description.machine);
        });
    table_.serve<ipc::blocked_devices_t>(role_t::backend,
                                         [this](ipc_port_t& from, const ipc::blocked_devices_t& blocked) {
                                             backends_.on_sign(from.process(), blocked);
                                         });
    table_.serve<ipc::managed_settings_taken_t>(
        ipc_sender_t::anybody, [](ipc_port_t& /*from*/, const ipc::managed_settings_taken_t&) {});
}

void app_controller_t::run() {
    fiber::fiber_spawn(fiber::lasting([this] { relay_settings_.run(); }));
    if (!is_system_wide())
        idle_.start(unused_ms);

    while (const auto message = fiber::fiber_receive()) {
        if (msg_cast<vorlix::accept_msg_t>(*message, processes_)) {
            if (const auto link = processes_.accept()) {
                ++newcomers_;
                fiber::fiber_spawn([this, link] { serve_link(link); });
            }
        } else if (const auto* const saved = msg_cast<layer_saved_msg_t>(*message)) {
            on_layer_changed(saved->layer, nullptr);
        } else if (msg_cast<fiber::timer_t::expired_msg_t>(*message, idle_)) {
            if (!is_used())
                return log_write_l6(log_, "nobody uses this service any more");
        } else if (msg_cast<ipc_service_t::process_start_msg_t>(*message, processes_)) {
            on_processes_changed();
        } else if (const auto* const stop =
                       msg_cast<ipc_service_t::process_stop_msg_t>(*message, processes_)) {
            trays_.on_stop(stop->process);
            on_processes_changed();
        } else if (backends_.handle(*message)) {
            on_processes_changed();
        }
    }
}

void app_controller_t::on_processes_changed() {
    node_.client()->set_pace(processes_.find(role_t::frontend) ? vorlix::quick_pace : vorlix::usual_pace);
    backends_.on_processes_changed();
    if (!is_system_wide())
        idle_.start(unused_ms);
}

// A tray that its user has started himself is there for the service, the others for his windows.
bool app_controller_t::is_used() const {
    return newcomers_ > 0 || std::ranges::any_of(processes_.processes(), [this](const ipc_port_t* link) {
               const ipc_process_t& process = link->process();
               return process.role != role_t::global_settings &&
                      !(process.role == role_t::control && backends_.launcher().has(process.handle));
           });
}

// To all who have the file: user.conf is only of interest to the processes of the same user.
void app_controller_t::on_layer_changed(layer_id_t layer, const ipc_port_t* by) {
    ipc::settings_changed_t changed;
    changed.layer = layer;
    for (ipc_port_t* const link : processes_.processes()) {
        if (link != by &&
            (layer != layer_id_t::user || !by || link->process().user_id == by->process().user_id))
            link->send(changed);
    }
}

void app_controller_t::serve_link(const ref_ptr<ipc_port_t>& link) {
    const auto first = processes_.greet(link);
    --newcomers_;
    if (packet_cast<ipc::hello_t>(first))
        serve_process(*link);
    else if (const auto request = packet_cast<ipc::session_request_t>(first))
        sessions_.open(link, *request);
    else if (!is_system_wide())
        idle_.start(unused_ms);
}

void app_controller_t::serve_process(ipc_port_t& link) {
    if (!trays_.admit(link.process()))
        return link.end();
    table_.add_classes(link.records());
    link.start();
    if (relay_settings_.is_on()) {
        link.send(ipc::managed_settings_t(relay_settings_.current()));
        const auto taken = fiber::fiber_wait_if([&link](const fiber::msg_t& message) {
            return msg_cast<close_msg_t>(message, link) ||
                   vorlix::record_cast<ipc::managed_settings_taken_t>(message, link);
        });
        if (!taken.as<vorlix::record_msg_t>())
            return;
    }
    link.send(ipc::settings_page_t());
    link.send(ipc::settings_changed_t());
    if (link.process().role == role_t::frontend)
        watch_network(true);
    table_.tell_come(link);

    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const received = msg_cast<record_msg_t>(*message, link))
            table_.handle(processes_, link, *received->record);
        else if (msg_cast<vorlix_client::connect_state_changed_msg_t>(*message) ||
                 msg_cast<vorlix_node::port_msg_t>(*message))
            send_network_state(link);
        else if (msg_cast<close_msg_t>(*message, link))
            break;
    }
    watch_network(false);
    table_.tell_gone(link);
}

void app_controller_t::watch_network(bool is_on) {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    node_.client()->remove_status_observer(*self);
    node_.remove_port_observer(*self);
    if (is_on) {
        node_.client()->add_status_observer(self);
        node_.add_port_observer(self);
    }
}

void app_controller_t::send_network_state(ipc_port_t& link) const {
    ipc::network_state_t state;
    state.relay = node_.client()->status();
    state.port = node_.listen_port();
    link.send(state);
}

void app_controller_t::replace_program(const program_update_t& update) {
    next_program_ = update;
    fiber::thread_scheduler_get()->quit();
}

void app_controller_t::restart_computer(const std::optional<ipc_process_t>& asking,
                                        callable_t<void(bool)> report) {
    if (!asking || !is_system_wide()) // a user's own service can do no more than he
        return app::restart_computer(threads_.bus, std::move(report));
    threads_.workers.post([&bus = threads_.bus, who = *asking, report = std::move(report)] {
        const auto process = find_process(who.handle.pid);
        if (!process || process->user_id != who.user_id)
            return report(false);
        ask_polkit_about(bus, *process, restart_action, [&bus, report](polkit_answer_t answer) {
            if (answer == polkit_answer_t::allowed)
                app::restart_computer(bus, report);
            else
                report(false);
        });
    });
}

} // namespace app
