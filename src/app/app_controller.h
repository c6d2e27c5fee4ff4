#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "actor/fiber.h"
#include "actor/timer.h"
#include "app/process_launcher.h"
#include "app/relay_settings.h"
#include "desktop/bus_thread.h"
#include "session/service_process.h"
#include "session/sessions.h"

namespace app {

// The service: what its processes share, and what they can ask of it.
//
//   a process    ── hello ──> greeting ──> its records, by the table that serve() fills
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

    // A row of the table: what happens with a record, and who may send it. The call runs on the fiber of that
    // process and may wait: only the next records of the same process wait with it.
    template <class Record>
    void serve(ipc_sender_t who, callable_t<void(ipc_port_t& from, const Record& record)> call) {
        rows_[Record::packet_info.type] = {
            who,
            [](prot_registry_t& records) { records.add<Record>(); },
            [call = std::move(call)](ipc_port_t& from, const packet_t& record) {
                call(from, static_cast<const Record&>(record));
            }};
    }

    // Returns when the service is to end. A user's own does so by itself, ten seconds after its last window.
    void run();

    bool is_system_wide() const override { return launcher_.installation().is_system_wide; }
    config_store_t& settings() override { return settings_; }
    vorlix::vorlix_node& node() override { return node_; }
    ipc_service_t& processes() override { return processes_; }
    dispatcher_t& disk() override { return threads_.disk; }
    dispatcher_t& workers() override { return threads_.workers; }
    ref_ptr<ipc_port_t> open_backend(const login_session_t& screen, fiber::deadline_t deadline) override;
    ref_ptr<ipc_port_t> open_window(const login_session_t& screen, bool is_asked_for,
                                    fiber::deadline_t deadline) override;
    void restart_computer(callable_t<void(bool)> report) override;

private:
    FIBER_MSG(layer_saved_msg_t, (layer_id_t, layer));
    FIBER_MSG(processes_changed_msg_t);

    struct row_t {
        ipc_sender_t who = ipc_sender_t::root;
        void (*add_class)(prot_registry_t&) = nullptr;
        callable_t<void(ipc_port_t& from, const packet_t& record)> call = {};
    };
    struct backend_t {
        enum class state_t { runs, has_crashed, is_cleaned_up_after };

        login_session_t screen;
        process_handle_t process = {}; // none while it is being started
        state_t state = state_t::runs;
        array_t<uint32_t> blocked_devices = {};
        bool has_taken_any = false; // from the local user
        uint32_t silent_ms = 0;
    };

    void fill_table();
    void serve_link(const ref_ptr<ipc_port_t>& link);
    void serve_process(ipc_port_t& link);
    void serve_record(ipc_port_t& link, const packet_t& record);
    void watch_network(bool is_on); // for the calling fiber
    void send_network_state(ipc_port_t& link) const;

    void on_layer_changed(layer_id_t layer, const ipc_port_t* by);
    void on_process_end(int32_t pid, int status);
    void on_processes_changed();
    void clean_up_after(backend_t& backend);
    void watch_backends();
    bool is_used() const;
    ref_ptr<ipc_port_t> open_link(process_handle_t process, fiber::deadline_t deadline);
    bool wait_for_processes(fiber::deadline_t deadline); // until some have come or gone

    log_source_t log_{"controller"};
    const ref_ptr<fiber::fiber_t> fiber_{&fiber::calling_fiber()};
    const threads_t threads_;
    config_store_t& settings_;
    vorlix::vorlix_node& node_;
    ipc_service_t processes_;
    process_launcher_t launcher_;
    relay_settings_t relay_settings_;
    std::array<row_t, 256> rows_;
    fiber::timer_t idle_;
    uint32_t newcomers_ = 0;                 // links that haven't said hello yet
    std::map<uint32_t, backend_t> backends_; // by their login session's number
    bool are_backends_watched_ = false;
    std::vector<ref_ptr<fiber::fiber_t>> waiting_; // for processes
    sessions_t sessions_{*this};                   // uses all of the others
};

} // namespace app
