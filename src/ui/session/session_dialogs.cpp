#include "ui/session/session_dialogs.h"

namespace app {

namespace {

constexpr button_style_t dialog_button = {.size = {110, 30}};

class switch_sides_dialog_t final : public dialog_t {
public:
    explicit switch_sides_dialog_t(session_t& session)
        : dialog_t({.drawing = {"swap_sides", 48, strong_blue}, .title = tr("kl.dlg.switch_sides.title")}),
          session_(session) {
        const string_t name = session.display_name();
        set_content(label(string_format(runtime_format(tr("kl.dlg.switch_sides.msg")),
                                        name.is_empty() ? tr("kl.dlg.switch_sides.remote_user") : name),
                          wrapped));
        set_buttons(ok_, cancel_);
    }

private:
    void accept() { // it stays until the session ends, which is what follows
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
        set_content(
            label(string_format(runtime_format(tr("kl.dlg.restart.warning_text")), session.display_name()),
                  {.is_bold = true, .wraps = true}),
            label(tr("kl.dlg.restart.message_text"), wrapped),
            normal_,
            forced_);
        set_buttons(ok_, cancel_);
    }

private:
    void accept() { // a notice, or the session's end, takes its place
        ok_.set_enabled(false);
        session_.restart_remote(forced_.is_on());
    }

    session_t& session_;
    radio_group_t kind_;
    radio_option_t normal_{tr("kl.dlg.restart.normal"), kind_};
    radio_option_t forced_{tr("kl.dlg.restart.safemode"), kind_};
    button_t ok_{tr("kl.dlg.ok"), {this, &restart_dialog_t::accept}, dialog_button};
    button_t cancel_{tr("kl.dlg.cancel"), {this, &dialog_t::close}, dialog_button};
};

} // namespace

std::unique_ptr<dialog_t> switch_sides_dialog(session_t& session) {
    return std::make_unique<switch_sides_dialog_t>(session);
}
std::unique_ptr<dialog_t> restart_dialog(session_t& session) {
    return std::make_unique<restart_dialog_t>(session);
}

} // namespace app
