#include "ui/session/session_dialogs.h"

#include "ui/session/computer_name.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/toggle.h"

namespace app {

namespace {

// The program there gets more rights: by its user, or by an account that has them.
class elevation_dialog_t final : public dialog_t {
public:
    explicit elevation_dialog_t(elevation_t& elevation)
        : dialog_t({.drawing = {"shield", 48, strong_blue},
                    .title = tr("kl.dlg.elevation.request.title"),
                    .is_form = true}),
          elevation_(elevation) {
        if (elevation.can_with_password())
            set_content(ask_, give_, user_, password_);
        else
            set_content(label(tr("kl.dlg.elevation.request.auth_ask"), wrapped));
        set_buttons(ok_, cancel_);
        on_escape({this, &dialog_t::close});
        user_.set_text(elevation.user()); // whose password may have been wrong
        give_.set_on(!elevation.user().is_empty());
        enable_account();
    }
    void grab_focus() override { give_.is_on() ? password_.grab_focus() : dialog_t::grab_focus(); }

private:
    void enable_account() {
        user_.set_enabled(give_.is_on());
        password_.set_enabled(give_.is_on());
        if (give_.is_on())
            user_.grab_focus();
    }
    void accept() { // a notice tells how it went
        if (give_.is_on())
            elevation_.give_account(user_.text(), password_.text());
        else
            elevation_.ask();
        close();
    }

    elevation_t& elevation_;
    radio_group_t way_;
    radio_option_t ask_{
        tr("kl.dlg.elevation.request.auth_ask"), way_, {this, &elevation_dialog_t::enable_account}};
    radio_option_t give_{
        tr("kl.dlg.elevation.request.auth_now"), way_, {this, &elevation_dialog_t::enable_account}};
    entry_t user_{{.caption = tr("kl.dlg.elevation.request.name"), .caption_width = 100},
                  {this, &elevation_dialog_t::accept}};
    entry_t password_{
        {.caption = tr("kl.dlg.elevation.request.password"), .caption_width = 100, .is_secret = true},
        {this, &elevation_dialog_t::accept}};
    button_t ok_{tr("kl.dlg.ok"), {this, &elevation_dialog_t::accept}, dialog_button};
    button_t cancel_{tr("kl.dlg.cancel"), {this, &dialog_t::close}, dialog_button};
};

class terminal_dialog_t final : public dialog_t {
public:
    terminal_dialog_t(user_choice_t& choice, callable_t<void()> canceled)
        : dialog_t({.drawing = {"monitor_waiting", 48, warning_amber}, .title = tr("kl.dlg.terminal.title")}),
          answer_(choice), cancel_(tr("kl.dlg.cancel"), std::move(canceled), dialog_button) {
        name_field(account_, tr("kl.dlg.terminal.user"));
        set_content(label(tr("kl.dlg.terminal.users_logged_on"), wrapped), console_, user_, account_);
        set_buttons(ok_, cancel_);
        account_.set_text(choice.account()); // which may have been misspelt
        user_.set_on(!choice.account().is_empty());
        enable_account();
    }
    void grab_focus() override { user_.is_on() ? account_.grab_focus() : dialog_t::grab_focus(); }

private:
    void enable_account() {
        account_.set_enabled(user_.is_on());
        if (user_.is_on())
            account_.grab_focus();
    }
    void accept() {
        if (!ok_.is_enabled()) // Return comes here, too
            return;
        // The session's next state takes the place of this dialog.
        ok_.set_enabled(false);
        answer_.choose(user_.is_on() ? account_.text() : string_t());
    }

    user_choice_t& answer_;
    radio_group_t choice_;
    radio_option_t console_{
        tr("kl.dlg.terminal.console"), choice_, {this, &terminal_dialog_t::enable_account}};
    radio_option_t user_{tr("kl.dlg.terminal.user"), choice_, {this, &terminal_dialog_t::enable_account}};
    entry_t account_{{}, {this, &terminal_dialog_t::accept}};
    button_t ok_{tr("kl.dlg.ok"), {this, &terminal_dialog_t::accept}, dialog_button};
    button_t cancel_;
};

class switch_sides_dialog_t final : public dialog_t {
public:
    explicit switch_sides_dialog_t(session_t& session)
        : dialog_t({.drawing = {"swap_sides", 48, strong_blue}, .title = tr("kl.dlg.switch_sides.title")}),
          session_(session) {
        const string_t name = computer_name(session).title;
        set_content(label(string_format(runtime_format(tr("kl.dlg.switch_sides.msg")),
                                        name.is_empty() ? tr("kl.dlg.switch_sides.remote_user") : name),
                          wrapped));
        set_buttons(ok_, cancel_);
        on_escape([this] {
            if (cancel_.is_enabled())
                close();
        });
    }

private:
    void accept() { // it stays until the session ends, or shows the screen since the host doesn't want to
        ok_.set_enabled(false);
        cancel_.set_enabled(false);
        session_.switch_sides();
    }

    session_t& session_;
    button_t ok_{tr("kl.dlg.ok"), {this, &switch_sides_dialog_t::accept}, dialog_button};
    button_t cancel_{tr("kl.dlg.cancel"), {this, &dialog_t::close}, dialog_button};
};

class restart_dialog_t final : public dialog_t {
public:
    explicit restart_dialog_t(session_t& session)
        : dialog_t({.drawing = {"restart", 48, strong_blue}, .title = tr("kl.dlg.restart.title")}),
          session_(session) {
        set_content(label(string_format(runtime_format(tr("kl.dlg.restart.warning_text")),
                                        computer_name(session).title),
                          {.is_bold = true, .wraps = true}),
                    kinds_);
        kinds_.add(label(tr("kl.dlg.restart.message_text"), wrapped), normal_, forced_);
        kinds_.set_visible(session.peer_program().platform != peer::platform_linux); // it has no safe mode
        set_buttons(ok_, cancel_);
        on_escape({this, &dialog_t::close});
    }

private:
    void accept() { // a notice, or the session's end, takes its place
        ok_.set_enabled(false);
        session_.find<remote_restart_t>()->restart(forced_.is_on());
    }

    session_t& session_;
    radio_group_t kind_;
    radio_option_t normal_{tr("kl.dlg.restart.normal"), kind_};
    radio_option_t forced_{tr("kl.dlg.restart.safemode"), kind_};
    column_t kinds_{{.spacing = 10}};
    button_t ok_{tr("kl.dlg.ok"), {this, &restart_dialog_t::accept}, dialog_button};
    button_t cancel_{tr("kl.dlg.cancel"), {this, &dialog_t::close}, dialog_button};
};

} // namespace

std::unique_ptr<dialog_t> elevation_dialog(elevation_t& elevation) {
    return std::make_unique<elevation_dialog_t>(elevation);
}
std::unique_ptr<dialog_t> terminal_dialog(user_choice_t& choice, callable_t<void()> canceled) {
    return std::make_unique<terminal_dialog_t>(choice, std::move(canceled));
}
std::unique_ptr<dialog_t> switch_sides_dialog(session_t& session) {
    return std::make_unique<switch_sides_dialog_t>(session);
}
std::unique_ptr<dialog_t> restart_dialog(session_t& session) {
    return std::make_unique<restart_dialog_t>(session);
}

} // namespace app
