#include "app/app_controller.h"

#include <algorithm>
#include <utility>

#include "actor/timer.h"
#include "actor/wait.h"
#include "app/command_line.h"
#include "base/errors/call_logged.h"
#include "desktop/login_manager.h"

namespace app {

using ipc::role_t;
using vorlix::close_msg_t;
using vorlix::record_msg_t;
using vorlix::vorlix_client;
using vorlix::vorlix_node;

namespace {

constexpr uint32_t unused_ms = 10000; // time to open the next window

// So long a backend may be silent, also before its first word; a session waits a little longer for it. While
// it keeps the local user from his desktop, he can do nothing but wait.
constexpr uint32_t most_silence_ms = 50000, most_silence_of_taker_ms = 10000;

} // namespace

app_controller_t::app_controller_t(const installation_t& installation, threads_t threads,
                                   config_store_t& settings, service_socket_t& socket, vorlix_node& node)
    : threads_(threads), settings_(settings), node_(node), processes_(socket),
      launcher_(installation, threads.workers, processes_, {this, &app_controller_t::on_process_end}),
      relay_settings_(settings, node.client(), [this](const ipc::managed_values_t& changes) {
          const ipc::managed_settings_t record(changes);
          for (ipc_port_t* const link : processes_.processes())
              link->send(record);
      }) {
    fill_table();
    settings_.set_layer_changed(
        [fiber = fiber_](layer_id_t layer) { fiber->post(make_ref<layer_saved_msg_t>(layer)); });
}

app_controller_t::~app_controller_t() {
    fiber_->quit_children();
    settings_.set_layer_changed({});
}

void app_controller_t::fill_table() {
    serve<ipc::settings_changed_t>(
        ipc_sender_t::anybody, [this](ipc_port_t& from, const ipc::settings_changed_t& changed) {
            const bool is_own =
                !processes_.may_send(from.process(), ipc_sender_t::root); // no other file is theirs
            if (is_own && changed.layer != layer_id_t::user)
                return log_write_l5(log_, "%S can't have changed the settings", from.process().to_string());
            settings_.reload(changed.layer);
            on_layer_changed(changed.layer, &from);
        });
    serve<ipc::describe_machine_t>(ipc_sender_t::user_at_screen,
                                   [this](ipc_port_t& /*from*/, const ipc::describe_machine_t& description) {
                                       node_.client()->report_machine(description.machine);
                                   });
    serve<ipc::reconnect_t>(
        ipc_sender_t::user_at_screen,
        [this](ipc_port_t& /*from*/, const ipc::reconnect_t&) { node_.client()->reconnect(); });
    serve<ipc::blocked_devices_t>(role_t::backend,
                                  [this](ipc_port_t& from, const ipc::blocked_devices_t& blocked) {
                                      for (auto& [number, backend] : backends_) {
                                          if (backend.process != from.process().handle)
                                              continue;
                                          backend.blocked_devices = blocked.devices;
                                          backend.has_taken_any = blocked.has_any();
                                          backend.silent_ms = 0;
                                      }
                                  });
    serve<ipc::watch_network_t>(
        ipc_sender_t::anybody,
        [this](ipc_port_t& /*from*/, const ipc::watch_network_t& watch) { watch_network(watch.is_on); });
    serve<ipc::managed_settings_taken_t>(ipc_sender_t::anybody,
                                         [](ipc_port_t& /*from*/, const ipc::managed_settings_taken_t&) {});
}

void app_controller_t::run() {
    fiber::fiber_spawn([this] { relay_settings_.run(); });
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
        } else if (msg_cast<ipc_service_t::process_start_msg_t>(*message, processes_) ||
                   msg_cast<ipc_service_t::process_stop_msg_t>(*message, processes_) ||
                   msg_cast<processes_changed_msg_t>(*message)) {
            on_processes_changed();
        }
    }
}

void app_controller_t::on_process_end(int32_t pid, int status) {
    for (auto& [number, backend] : backends_) {
        if (backend.process.pid == pid && backend.state == backend_t::state_t::runs && status != 0)
            backend.state = backend_t::state_t::has_crashed;
    }
    fiber_->post(make_ref<processes_changed_msg_t>());
}

void app_controller_t::on_processes_changed() {
    node_.client()->set_pace(processes_.find(role_t::frontend) ? vorlix::quick_pace : vorlix::usual_pace);
    for (auto next = backends_.begin(); next != backends_.end();) {
        const auto current = next++;
        backend_t& backend = current->second;
        if (!backend.process.is_set() || launcher_.has(backend.process))
            continue;
        if (backend.state == backend_t::state_t::has_crashed)
            clean_up_after(backend);
        else
            backends_.erase(current);
    }
    if (!backends_.empty() && !std::exchange(are_backends_watched_, true))
        fiber::fiber_spawn([this] { watch_backends(); });
    for (const auto& fiber : std::exchange(waiting_, {}))
        fiber->post(make_ref<processes_changed_msg_t>());
    if (!is_system_wide())
        idle_.start(unused_ms);
}

// The process that does so has the place of the killed one until it ends: another backend would lose what it
// has just taken.
void app_controller_t::clean_up_after(backend_t& backend) {
    string_array_t arguments = {option_of(mode::unblock_input)};
    for (const uint32_t device : backend.blocked_devices)
        arguments.push(string_format("%u", device));
    backend = {.screen = backend.screen, .state = backend_t::state_t::is_cleaned_up_after};
    fiber::fiber_spawn([this, &backend, arguments] { // nobody removes it before it has a process
        backend.process = launcher_.start(backend.screen, arguments);
        if (!backend.process.is_set())
            backends_.erase(backend.screen.number);
        fiber_->post(make_ref<processes_changed_msg_t>());
    });
}

// Steps are counted, not the time: when this process or the whole computer has stood still, nobody else
// hangs.
void app_controller_t::watch_backends() {
    constexpr uint32_t step_ms = 1000;
    while (!backends_.empty() && fiber::fiber_sleep(step_ms)) {
        for (auto& [number, backend] : backends_) {
            backend.silent_ms += step_ms;
            if (backend.silent_ms < (backend.has_taken_any ? most_silence_of_taker_ms : most_silence_ms))
                continue;
            launcher_.kill(backend.process);
            backend.silent_ms = 0;
        }
    }
    are_backends_watched_ = false;
}

bool app_controller_t::is_used() const {
    return newcomers_ > 0 || std::ranges::any_of(processes_.processes(), [](const ipc_port_t* link) {
               const role_t role = link->process().role;
               return role != role_t::control && role != role_t::global_settings;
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
    for (const row_t& row : rows_) {
        if (row.add_class)
            row.add_class(link.records());
    }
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

    while (const auto message = fiber::fiber_receive()) {
        if (const auto* const received = msg_cast<record_msg_t>(*message, link))
            serve_record(link, *received->record);
        else if (msg_cast<vorlix_client::connect_state_changed_msg_t>(*message) ||
                 msg_cast<vorlix_node::port_msg_t>(*message))
            send_network_state(link);
        else if (msg_cast<close_msg_t>(*message, link))
            break;
    }
    watch_network(false);
}

void app_controller_t::serve_record(ipc_port_t& link, const packet_t& record) {
    const row_t& row = rows_[record.type()];
    if (processes_.may_send(link.process(), row.who))
        call_logged(log_, [&] { row.call(link, record); });
    else
        log_write_l5(log_, "%S may not send a record of type %u", link.process().to_string(), record.type());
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

ref_ptr<ipc_port_t> app_controller_t::open_backend(const login_session_t& screen,
                                                   fiber::deadline_t deadline) {
    for (;;) {
        const auto [backend, is_new] = backends_.try_emplace(screen.number, backend_t{.screen = screen});
        if (is_new) { // nobody removes it before it has a process
            backend->second.process = launcher_.start(screen, {option_of(mode::backend)});
            fiber_->post(make_ref<processes_changed_msg_t>());
            if (!backend->second.process.is_set()) {
                backends_.erase(backend);
                return {};
            }
        }
        const process_handle_t process = backend->second.process;
        if (process.is_set()) {
            const auto link = open_link(process, deadline);
            if (link || is_new)
                return link;
        }
        // Somebody else is just starting it, or it is dying.
        const auto is_as_before = [&] {
            const auto now = backends_.find(screen.number);
            return now != backends_.end() && now->second.process == process;
        };
        while (is_as_before()) {
            if (!wait_for_processes(deadline))
                return {};
        }
    }
}

ref_ptr<ipc_port_t> app_controller_t::open_window(const login_session_t& screen, bool is_asked_for,
                                                  fiber::deadline_t deadline) {
    string_array_t arguments = {option_of(mode::accept)};
    if (!is_asked_for)
        arguments.push("--silent");
    return open_link(launcher_.start(screen, arguments), deadline);
}

void app_controller_t::restart_computer(callable_t<void(bool)> report) {
    app::restart_computer(threads_.bus, std::move(report));
}

ref_ptr<ipc_port_t> app_controller_t::open_link(process_handle_t process, fiber::deadline_t deadline) {
    while (launcher_.is_alive(process)) {
        if (ipc_port_t* const link = processes_.find(process))
            return link->open_link();
        if (!wait_for_processes(deadline))
            break;
    }
    return {};
}

bool app_controller_t::wait_for_processes(fiber::deadline_t deadline) {
    const ref_ptr<fiber::fiber_t> self(&fiber::calling_fiber());
    waiting_.push_back(self);
    const bool have_changed =
        static_cast<bool>(fiber::fiber_wait_for<processes_changed_msg_t>(deadline).message);
    std::erase(waiting_, self);
    return have_changed;
}

} // namespace app
