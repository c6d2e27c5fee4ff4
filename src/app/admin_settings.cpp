// The settings of the whole computer, in a window that belongs to root.

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "app/administrator.h"
#include "app/command_line.h"
#include "app/end_signal.h"
#include "app/process_launcher.h"
#include "app/roles.h"
#include "app/service_client.h"
#include "feature/local_identity.h"
#include "ipc/service_socket.h"
#include "ui/settings/admin_window.h"
#include "ui/toolkit/gtk_thread.h"

namespace app {

namespace {

class admin_settings_t final : public application_t {
public:
    admin_settings_t(const process_start_t& start, config_store_t& settings, gtk_thread_t& ui)
        : installation_(start.installation), settings_(settings), ui_(ui), port_(ui) {
        pool_.start();
        port_.open();
        connect();
        window_.emplace(static_cast<application_t&>(*this), start.arguments.settings_type);
        x11_.watch_add(end_signal(), {this, [this] { ui_.quit(); }});
    }
    ~admin_settings_t() {
        x11_.watch_remove(end_signal(), this);
        port_.close();
        window_.reset(); // which stores what is still being written
        settings_.save(layer_id_t::system);
        settings_.save(layer_id_t::service);
        lasting_.set_service(nullptr);
        service_.reset();
        pool_.stop();
    }
    admin_settings_t(const admin_settings_t&) = delete;
    admin_settings_t& operator=(const admin_settings_t&) = delete;

    bool is_outdated() const { return is_outdated_; }

private:
    // Without a service the settings can be changed, too: the next one reads them.
    void connect() {
        lasting_.set_service(nullptr);
        service_.reset();
        link_end_t end = connect_to_service(installation_.service_folder(true));
        if (!end.is_valid()) {
            // Only to the newer program the next service listens. A password half typed comes first.
            is_outdated_ = !newer_program().is_empty() && !(window_ && window_->has_dialog());
            return is_outdated_ ? ui_.quit() : again_.start(1000);
        }
        again_.stop();
        service_ = std::make_unique<service_client_t>(
            installation_, pool_, std::move(end), settings_, ipc::role_t::global_settings);
        service_->set_end_handler([this] { port_.post({this, &admin_settings_t::connect}); });
        service_->channel().add_handler(record_handler<ipc::settings_page_t>([this](const auto& asked) {
            port_.post([this, page = asked->page] {
                if (window_ && page != 0)
                    window_->show(page);
            });
        }));
        if (service_->start())
            lasting_.set_service(&service_->channel());
    }

    session_t::surroundings_t surroundings() override {
        return {.pool = pool_,
                .ui = ui_,
                .x11 = x11_,
                .settings = settings_,
                .features = features_,
                .open_link = [](const auto& then) { then(link_end_t()); },
                .owner = [this] { return local_identity(settings_); }};
    }
    lasting_sender_t& service() override { return lasting_; }
    void open_window(const string_t& /*address*/, uint32_t /*channels*/) override {} // it calls nobody
    ref_ptr<ipc::network_state_t> network() const override { return nullptr; }
    void end() override { ui_.quit(); }

    installation_t& installation_;
    config_store_t& settings_;
    gtk_thread_t& ui_;
    worker_pool_t pool_{1};
    x_dispatcher_t x11_;
    bool is_outdated_ = false;
    const feature_list_t features_;
    lasting_sender_t lasting_;
    std::unique_ptr<service_client_t> service_;
    ui_timer_t again_{{this, &admin_settings_t::connect}};
    std::optional<admin_window_t> window_;
    msg_port_t port_;
};

// Whoever starts it by sudo or gksu may have brought more than it takes.
void clean_environment() {
    const environment_t kept = administrator_environment(process_environment(getpid(), getuid()));
    clearenv();
    for (const auto& [name, value] : kept)
        setenv(name.c_str(), value.c_str(), 1);
}

} // namespace

int run_admin_settings(const process_start_t& start, const role_t& role) {
    const auto refuse = [](const char* why) {
        std::fprintf(stderr, "The settings of this computer don't open: %s.\n", why);
        return 1;
    };
    if (getuid() != 0)
        return refuse("only root can change them");
    clean_environment();
    start.installation.is_system_wide = true;
    msg_loop_t disk; // outlives the store
    config_store_t settings;
    if (!start.installation.load_settings(role.mode, role.settings, settings))
        return refuse("its service hasn't made them yet (sudo systemctl start kelvane)");
    if (!settings.is_on("kl.ui.cfg_enabled"))
        return refuse("kl.ui.cfg_enabled is off");
    disk.start("disk");
    settings.save_on(disk);
    try {
        gtk_thread_t ui;
        set_translations(load_translations(settings));
        std::optional<admin_settings_t> window(std::in_place, start, settings, ui);
        ui.run();
        const bool is_outdated = window->is_outdated();
        window.reset(); // the next one reads what it saves
        if (is_outdated)
            start_newer(start.installation, {option_of(mode::admin_settings)});
        return 0;
    } catch (const exception_t& exception) {
        std::fprintf(stderr, "%s\n", exception.what());
        return 1;
    }
}

} // namespace app
