// The windows in which people see other computers.

#include <unistd.h>

#include <cstdio>

#include "app/end_signal.h"
#include "app/frontend_runner.h"
#include "app/password_input.h"
#include "app/process_launcher.h"
#include "base/crypto/base64.h"
#include "ui/main/main_window.h"
#include "ui/main/root_warning.h"
#include "ui/toolkit/gtk_thread.h"

namespace app {

namespace {

class frontend_t final : public application_t, private service_listener_t {
public:
    frontend_t(const process_start_t& start, const role_t& role, gtk_thread_t& ui)
        : installation_(start.installation), ui_(ui), runner_(start, role, ui, *this) {
        set_translations(load_translations(runner_.settings()));
        window_ = std::make_unique<main_window_t>(*this);
        runner_.start();
        runner_.x11().watch_add(end_signal(), {this, [this] { ui_.quit(); }});
    }
    ~frontend_t() {
        runner_.x11().watch_remove(end_signal(), this);
        window_.reset();
    }
    frontend_t(const frontend_t&) = delete;
    frontend_t& operator=(const frontend_t&) = delete;

    main_window_t& window() { return *window_; }

private:
    // For the windows
    session_t::surroundings_t surroundings() override { return runner_.surroundings(); }
    void open_window(const string_t& address) override {
        string_array_t arguments;
        const typed_address_t typed(address);
        if (typed.endpoint.is_set()) // as it was typed, it could be an option
            arguments.push(typed.endpoint.to_string());
        start_again(installation_, arguments);
    }
    ref_ptr<ipc::network_state_t> network() const override { return network_; }
    void end() override { ui_.quit(); }

    // From the service
    void on_service(bool is_there) override {
        if (is_there)
            return;
        network_ = nullptr;
        window_->refresh();
    }
    void on_other_installation() override {
        if (newer_program().is_empty())
            start_again(installation_, {});
        else
            start_newer(installation_);
        end();
    }
    void on_network(const ref_ptr<ipc::network_state_t>& state) override {
        network_ = state;
        window_->refresh();
    }
    void on_settings_page(uint8_t /*page*/) override {}
    void on_session(link_end_t link) override { window_->show_session(std::move(link)); }

    installation_t& installation_;
    gtk_thread_t& ui_;
    ref_ptr<ipc::network_state_t> network_;
    frontend_runner_t runner_;
    std::unique_ptr<main_window_t> window_;
};

string_t password_of(const command_line_args_t& arguments) {
    if (!arguments.with_password)
        return text_of(base64_decode(arguments.uri_password));
    secret_text_t input;
    read_password(input);
    return view_trim(input);
}

} // namespace

int run_frontend(const process_start_t& start, const role_t& role) {
    try {
        gtk_thread_t ui;
        if (getuid() == 0) {
            const root_warning_t warning({&ui, &gtk_thread_t::quit});
            ui.run();
            return 0;
        }
        frontend_t frontend(start, role, ui);
        const command_line_args_t& arguments = start.arguments;
        if (arguments.connect_endpoint.is_set()) {
            frontend.window().call(
                {.address = arguments.connect_endpoint.to_string(), .password = password_of(arguments)});
        }
        ui.run();
        return 0;
    } catch (const exception_t& exception) {
        std::fprintf(stderr, "%s\n", exception.what());
        return 1;
    }
}

} // namespace app
