#pragma once

#include <gtest/gtest.h>

#include <optional>

#include "app/program.h"
#include "base/names.h"
#include "base/test_desktop.h"
#include "config/resources.h"
#include "config/store.h"
#include "config/translations.h"
#include "ipc/ipc_channel.h"
#include "ipc/lasting_sender.h"
#include "ipc/test_client.h"
#include "roster/test_ui.h"
#include "session/service/service_records.h"

// For tests only.
namespace app {

// As a window's process does it. False where there is no service.
inline bool connect_window(std::optional<ipc_channel_t>& channel, worker_pool_t& pool,
                           config_store_t& settings, const string_t& folder) {
    link_end_t end = connect_to_service(folder);
    if (!end.is_valid())
        return false;
    channel.emplace(pool, std::move(end));
    channel->add_handler(record_handler<ipc::settings_changed_t>(
        [&settings](const auto& changed) { settings.reload(changed->layer); }));
    pool.call_wait([&channel] { channel->start(); });
    ipc::hello_t hello;
    hello.role = ipc::role_t::frontend;
    channel->send(hello);
    return true;
}

// The service of a computer, and the process of one window there, whose thread is the test's.
class test_window_t {
public:
    explicit test_window_t(const std::string& system_settings) {
        set_own_version();
        write_file(folder_ / "system.conf", system_settings);
        settings.add_text_layer(layer_id_t::defaults, embedded_resource("defaults.txt"));
        settings.add_file_layer(layer_id_t::system, folder_ / "system.conf", 0644);
        settings.add_file_layer(layer_id_t::user, folder_ / "window.conf", 0600);
        pool_.start();
        start_service();
    }
    virtual ~test_window_t() {
        disconnect();
        pool_.stop();
    }
    test_window_t(const test_window_t&) = delete;
    test_window_t& operator=(const test_window_t&) = delete;

    void start_service() {
        service_.emplace(start_program(
            {.arguments = {PROGRAM, "--local-service", "--user-path", folder_.path().c_str()}}));
    }
    void kill_service() { service_->kill(); }
    std::string system_settings() const { return read_file(folder_ / "system.conf"); }

    // Looks after the window, and the way to its service.
    void look_after() {
        if (!channel_ || !channel_->is_connected()) {
            disconnect();
            if (connect_window(channel_, pool_, settings, folder_.path()))
                service.set_service(&on_connected(*channel_));
        }
        ui.run_queued();
    }
    template <class Condition>
    bool comes_true(Condition condition) {
        return eventually([&] {
            look_after();
            return condition();
        });
    }

    config_store_t settings;
    test_ui_t ui;
    lasting_sender_t service;
    const translations_t texts{"en"};

protected:
    virtual packet_sender_t& on_connected(ipc_channel_t& channel) { return channel; } // by which it sends
    void disconnect() {
        service.set_service(nullptr);
        if (channel_)
            pool_.call_wait([this] { channel_->stop(); });
        channel_.reset();
    }

private:
    const scratch_dir_t folder_;
    worker_pool_t pool_{1};
    std::optional<child_process_t> service_;
    std::optional<ipc_channel_t> channel_;
};

} // namespace app
