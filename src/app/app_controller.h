#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "actor/fiber.h"
#include "actor/timer.h"
#include "app/backends.h"
#include "app/features.h"
#include "app/relay_settings.h"
#include "app/subjects.h"
#include "app/trays.h"
#include "desktop/bus_thread.h"
#include "feature/service_process.h"
#include "session/service/sessions.h"

namespace app {

// The service: what its processes share, and what they can ask of it.
//
//   a process    ── hello ──> greeting ──> its records, by the table, to which each subject adds its rows
//   a frontend   ── session request ──> a session, for as long as its link lasts
//
// Each of them has a fiber of its own, so none waits for another.
class app_controller_t final : public service_process_t {
public:
    // Threads of the service, which outlive this.
    struct threads_t {
        dispatcher_t& disk;    // saves the settings
        dispatcher_t& workers; // whatever else may take long
        bus_thread_t& bus;
    };

    // On the fiber that will run it.
    app_controller_t(const installation_t& installation, threads_t threads, config_store_t& settings,
                     service_socket_t& socket, vorlix::vorlix_node& node);
    ~app_controller_t() override;
    app_controller_t(const app_controller_t&) = delete;
    app_controller_t& operator=(const app_controller_t&) = delete;

    // Returns when the service is to end. A user's own does so by itself, ten seconds after its last window.
    void run();

    bool is_system_wide() const override { return backends_.launcher().installation().is_system_wide; }
    config_store_t& settings() override { return settings_; }
    vorlix::vorlix_node& node() override { return node_; }
    ipc_service_t& processes() override { return processes_; }
    dispatcher_t& disk() override { return threads_.disk; }
    dispatcher_t& workers() override { return threads_.workers; }
    const service_feature_list_t& features() override { return features_; }
    ref_ptr<ipc_port_t> open_backend(const login_session_t& screen, fiber::deadline_t deadline) override {
        return backends_.open(screen, deadline);
    }
    ref_ptr<ipc_port_t> open_window(const login_session_t& screen, bool is_asked_for,
                                    fiber::deadline_t deadline) override {
        return backends_.open_window(screen, is_asked_for, deadline);
    }
    void start_program(const login_session_t& screen, const string_array_t& arguments) override {
        backends_.start(screen, arguments);
    }
    void replace_program(const program_update_t& update) override;
    const std::optional<program_update_t>& next_program() const { return next_program_; }
    ipc_record_table_t& table() { return table_; } // of what processes can ask
    void restart_computer(const std::optional<ipc_process_t>& asking, callable_t<void(bool)> report) override;

private:
    FIBER_MSG(layer_saved_msg_t, (layer_id_t, layer));

    void fill_table();
    void serve_link(const ref_ptr<ipc_port_t>& link);
    void serve_process(ipc_port_t& link);
    void watch_network(bool is_on); // for the calling fiber
    void send_network_state(ipc_port_t& link) const;

    void on_layer_changed(layer_id_t layer, const ipc_port_t* by);
    void on_processes_changed();
    bool is_used() const;

    log_source_t log_{"controller"};
    const ref_ptr<fiber::fiber_t> fiber_{&fiber::calling_fiber()};
    const threads_t threads_;
    config_store_t& settings_;
    vorlix::vorlix_node& node_;
    ipc_service_t processes_;
    backends_t backends_;
    relay_settings_t relay_settings_;
    ipc_record_table_t table_;
    trays_t trays_{is_system_wide(), threads_.workers, processes_, backends_, table_};
    fiber::timer_t idle_;
    std::optional<program_update_t> next_program_;
    uint32_t newcomers_ = 0; // links that haven't said hello yet
    const service_feature_list_t features_ = service_features();
    std::vector<std::unique_ptr<service_subject_t>> subjects_;
    sessions_t sessions_{*this}; // uses all of the others
};

} // namespace app
