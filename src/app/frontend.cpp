// The windows in which people see other computers.

#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "app/end_signal.h"
#include "app/frontend_runner.h"
#include "app/password_input.h"
#include "app/process_launcher.h"
#include "base/crypto/base64.h"
#include "config/program_texts.h"
#include "ui/main/failure_window.h"
#include "ui/main/main_window.h"
#include "ui/settings/names.h"
#include "ui/toolkit/font_reader.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/timer.h"

namespace app {

namespace {

class frontend_t final : public application_t, private service_listener_t {
public:
    frontend_t(const process_start_t& start, const role_t& role, gtk_thread_t& ui)
        : installation_(start.installation), ui_(ui), runner_(start, role, ui, *this) {
        set_translations(load_translations(runner_.settings()));
        messages_.emplace(runner_.service(), runner_.settings(), ui, runner_.pool().workers());
        window_ = std::make_unique<main_window_t>(*this, !start.arguments.silent);
        port_.open();
        runner_.start();
        runner_.x11().watch_add(end_signal(), {this, [this] { ui_.quit(); }});
    }
    ~frontend_t() override {
        runner_.x11().watch_remove(end_signal(), this);
        port_.close();
        window_.reset();
        messages_.reset();
        ui_.flush(); // it is gone now, while the runner may still have to wait for a service that hangs
    }
    frontend_t(const frontend_t&) = delete;
    frontend_t& operator=(const frontend_t&) = delete;

    // Whom the command line names, or the recording.
    void call(const command_line_args_t& arguments, const string_t& password);
    void greet() { window_->greet(); }
    void accept_invitation(const blob_t& token); // and call who has sent it
    void show_settings(uint32_t number) { window_->show_page(main_page_kind_t::settings, number); }

private:
    // For the windows
    session_t::surroundings_t surroundings() override { return runner_.surroundings(); }
    lasting_sender_t& service() override { return runner_.service(); }
    void open_window(const string_t& address, uint32_t channels) override {
        start_again(installation_, arguments_for(address, channels));
    }
    void open_settings(uint32_t page) override {
        start_again(installation_, {string_format("--settings:%S", settings_name_of(page))});
    }
    static string_array_t arguments_for(const string_t& address, uint32_t channels) {
        string_array_t arguments;
        if (!address.is_empty())
            arguments.append_all({"--connect", address});
        if (channels != screen_call)
            arguments.push(channels == vpn_call ? "--vpn" : "--file-transfer");
        return arguments;
    }
    ref_ptr<ipc::network_state_t> network() const override { return network_; }
    msg_channel_store* messages() override { return &*messages_; }
    bool has_root_service() const override { return installation_.is_system_wide; }
    bool is_service_missing() const override { return is_service_missing_; }
    void end() override { ui_.quit(); }

    // From the service
    void on_service(bool is_there) override {
        is_service_missing_ = !is_there;
        window_->refresh();
    }
    void on_other_installation(bool is_called) override {
        if (is_called)
            replace(arguments_for(window_->called(), window_->called_for()));
        else
            replace_when_free();
    }
    void replace_when_free() {
        unused_.stop();
        window_->when_free([this] {
            constexpr uint32_t pause_ms = 1000;
            // What he has written would be lost, and the rest would go to the new window.
            if (window_->has_dialog() || window_->has_half_address())
                unused_.start(pause_ms);
            else
                replace({});
        });
    }
    // Once its user turns to this window: a new one would come between him and what he does elsewhere.
    void follow_language() {
        constexpr uint32_t pause_ms = 300;
        other_language_.stop();
        if (&translations_t(wanted_language(runner_.settings())).language() == &translations().language())
            return;
        window_->has_focus() ? replace_when_free() : other_language_.start(pause_ms);
    }
    void replace(string_array_t arguments) { // this program by one for that installation
        if (!window_->has_focus())
            arguments.push("--silent");
        start_newer(installation_, arguments);
        end();
    }
    void on_network(const ref_ptr<ipc::network_state_t>& state) override {
        network_ = state;
        window_->refresh();
    }
    void on_session(link_end_t link) override { window_->show_session(std::move(link)); }
    void on_invitations() override {
        if (!invitation_.is_empty())
            accept_invitation(invitation_);
    }

    installation_t& installation_;
    gtk_thread_t& ui_;
    ref_ptr<ipc::network_state_t> network_;
    bool is_service_missing_ = false;
    blob_t invitation_; // to accept once the service has told of it
    frontend_runner_t runner_;
    std::optional<msg_channel_store> messages_;
    std::unique_ptr<main_window_t> window_;
    ui_timer_t unused_{{this, &frontend_t::replace_when_free}};
    ui_timer_t other_language_{{this, &frontend_t::follow_language}};
    msg_port_t port_{ui_};
    // The window in which its user chooses has a button for that. All others follow.
    const config_observer_t language_{
        runner_.settings(), string_array_t{"kl.ui.lang", "kl.ui.lang.auto"}, [this] {
            if (!ui_.is_current()) // it comes from another process
                port_.post({this, &frontend_t::follow_language});
        }};
};

// Before there is a window, which would take the keyboard from the terminal.
string_t password_of(const command_line_args_t& arguments) {
    if (!arguments.with_password || arguments.connect_address.is_empty())
        return text_of(base64_decode(arguments.uri_password));
    secret_text_t input;
    read_password(input);
    return view_trim(input);
}

void frontend_t::call(const command_line_args_t& arguments, const string_t& password) {
    if (!arguments.play_file.is_empty())
        return window_->call({.address = {},
                              .password = {},
                              .is_full_screen = arguments.fullscreen,
                              .recording = arguments.play_file},
                             arguments.auto_close);
    if (arguments.connect_address.is_empty() || !runner_.settings().is_on("kl.features.connect"))
        return;
    session_t::call_t call{.address = arguments.connect_address,
                           .password = password,
                           .channel_mask = arguments.file_transfer ? files_call
                                           : arguments.vpn         ? vpn_call
                                                                   : screen_call,
                           .is_full_screen = arguments.fullscreen};
    if (arguments.view_mode >= 0)
        call.view_mode = static_cast<uint32_t>(arguments.view_mode);
    window_->call(std::move(call), arguments.auto_close);
}

void frontend_t::accept_invitation(const blob_t& token) {
    if (!can_be_invited(runner_.settings())) {
        std::fputs("--accept-invitation did nothing: invitations are switched off.\n", stderr);
        return;
    }
    const invitation_list_t& received = runner_.invitations().received();
    const auto found = std::ranges::find(received, token, &invitation_t::token);
    if (found == received.end()) {
        invitation_ = token;
        return;
    }
    invitation_.reset();
    const invitation_t invitation = *found;
    runner_.invitations().accept(invitation);
    session_t::call_t call;
    call.address = invitation.endpoint().to_string();
    window_->call(std::move(call), false);
}

void show_failure(gtk_thread_t& ui, const string_t& text) {
    const failure_window_t window(text, {&ui, &gtk_thread_t::quit});
    ui.run();
}

} // namespace

int run_frontend(const process_start_t& start, const role_t& role) {
    try {
        const font_reader_t fonts;
        gtk_thread_t ui;
        set_translations(translations_t(ui_language_from_env())); // until there are settings
        if (getuid() == 0) {
            show_failure(ui, tr("kl.linux.root_dialog.text"));
            return 0;
        }
        secret_text_t password{password_of(start.arguments)};
        std::optional<frontend_t> made;
        try {
            made.emplace(start, role, ui);
        } catch (const construct_exception_t&) {
            const string_t& given = start.installation.given_folders().user;
            show_failure(ui,
                         string_format(runtime_format(tr("kl.linux.no_settings")),
                                       given.is_empty() ? own_dir(home_dir()) : given));
            return 1;
        }
        made->call(start.arguments, password);
        password.wipe();
        if (start.arguments.accept_invitation)
            made->accept_invitation(start.arguments.invitation);
        if (role.mode == mode::settings || start.arguments.show_settings)
            made->show_settings(start.arguments.settings_type);
        else if (role.mode == mode::frontend && start.arguments.connect_address.is_empty() &&
                 start.arguments.play_file.is_empty() && !start.arguments.accept_invitation &&
                 !start.arguments.silent) // else nobody has opened it
            made->greet();
        ui.run();
        return 0;
    } catch (const exception_t& exception) {
        std::fprintf(stderr, "%s\n", exception.what());
        return 1;
    }
}

} // namespace app
