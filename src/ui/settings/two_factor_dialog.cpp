/*
 * Makes a new key, shows it as a QR code and as text, and hands it over only after a code made
 * from it has been typed. Each change of the typed text gets a number and, once the code is
 * complete, a request to the service for its time. The answer with the current number, or the
 * local clock when none comes soon enough, decides whether the button is enabled. Every way out
 * goes through answer(), where an empty key stands for a cancelled dialog.
 */
#include "ui/settings/two_factor_dialog.h"

#include "base/bytes/encodings.h"
#include "base/system/clocks.h"
#include "base/text/parse.h"
#include "security/two_factor.h"
#include "services/service_clock.h"
#include "ui/settings/totp_qr_image.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr uint32_t code_size = 6;
constexpr uint32_t module_pixels = 4;
constexpr uint32_t patience_ms = 5000; // it may have to ask the relay for the time

// Under which the authenticator lists the key.
string_t account_name(const config_store_t& settings) {
    // The alias wins over the ID; a missing ID counts as 0, and with neither the name is "-".
    const string_t alias = settings.read_text("kl.vorlix.alias");
    const uint32_t id = settings.read_uint32("kl.vorlix.id").value_or(0);
    return !alias.is_empty() ? alias : id != 0 ? string_format("%u", id) : string_t("-");
}

// Eases typing the key by hand: "ABCDEFGHIJ" becomes "ABCD EFGH IJ", the last group being as short
// as what is left.
string_t in_groups(char_view_t text) {
    string_t groups;
    for (size_t i = 0; i < text.size(); i += 4)
        groups.append_separated(text.substr(i, 4), " ");
    return groups;
}

} // namespace

two_factor_dialog_t::two_factor_dialog_t(const settings_place_t& place,
                                         callable_t<void(const blob_t&)> answered)
    : dialog_t({.drawing = {"key", 32},
                .title = tr("kl.dlg.two_factor_auth_enable.enable_title"),
                .width = 620,
                .is_form = true}), // whose key a phone may have by now
      key_(two_factor_key_generate()), answered_(std::move(answered)),
      shown_key_({.is_read_only = true, .font = "Monospace 10", .size = {265, -1}}),
      enable_(tr("kl.dlg.two_factor_auth_enable.enable"), {this, &two_factor_dialog_t::accept},
              filled(accept_green, {200, 30})),
      cancel_(tr("kl.dlg.cancel"), [this] { answer({}); }, {.size = {150, 30}}),
      patience_([this] { check_code(wall_clock_us()); }),
      service_(place.application.service(), place.application.surroundings().ui) {
    const string_t key(text_of(base32_encode(key_)));
    shown_key_.set_text(in_groups(key));
    code_.on_change({this, &two_factor_dialog_t::on_typed});
    enable_.set_enabled(false);

    auto shown = column({.spacing = 5});
    const picture_t code = totp_qr_image(place.settings.read_text("kl.security.two_factor_auth_issuer"),
                                         account_name(place.settings),
                                         key,
                                         module_pixels);
    // Without a picture the key can still be typed from the text below. The margin is 4 modules of
    // 4 pixels, 16 in all.
    if (code.is_set()) // with the light margin that readers need
        shown->add(
            centered(column({.border = 4 * module_pixels, .panel = {.background = white}}, image(code))));
    shown->add(shown_key_);
    set_content(row({.spacing = 20},
                    grow(column({.spacing = 10},
                                label(tr("kl.dlg.two_factor_auth_enable.enable_text"), wrapped),
                                gap({-1, 10}),
                                label(tr("kl.dlg.two_factor_auth_enable.code")),
                                code_)),
                    std::move(shown)));
    set_buttons(enable_, cancel_);
    on_escape([this] { answer({}); });

    service_.hear<ipc::service_time_t>([this](const auto& told) {
        // An answer to an earlier text is dropped: after the third change, one with number 2 says
        // nothing about the code there is now. The service tells milliseconds, and the check wants
        // microseconds.
        if (told->number == changes_)
            check_code(told->ms * 1000);
    });
    service_.on_service({this, &two_factor_dialog_t::ask_time});
}

void two_factor_dialog_t::grab_focus() {
    code_.grab_focus();
}

// The button goes off at once, because the last verdict was about another text.
void two_factor_dialog_t::on_typed() {
    ++changes_;
    enable_.set_enabled(false);
    ask_time();
}

// Logins go by the service's clock. There may be none: that of a newer program waits until this dialog has
// gone, and the window with it.
void two_factor_dialog_t::ask_time() {
    // Stopped before the length is looked at, so that a code which has become incomplete isn't
    // checked by an old timer.
    patience_.stop();
    if (totp_code_of(code_.text()).length() != code_size)
        return;
    ipc::time_request_t request;
    request.number = changes_;
    service_.send(request);
    // If the time runs out, the local clock decides. A later answer still has the current number,
    // and then replaces that verdict.
    patience_.start(patience_ms);
}

// Any of the codes that totp_codes() gives for this time will do, not just a single one.
void two_factor_dialog_t::check_code(uint64_t time_us) {
    patience_.stop();
    enable_.set_enabled(totp_codes(key_, time_us).contains(totp_code_of(code_.text())));
}

// The code's entry calls this too, without going through the button, so the verdict has to be
// asked for here.
void two_factor_dialog_t::accept() {
    if (enable_.is_enabled())
        answer(key_);
}

// accept() passes key_ by reference, a member of this dialog, so the key is copied before close()
// as well.
void two_factor_dialog_t::answer(const blob_t& key) {
    const callable_t<void(const blob_t&)> answered = answered_; // which goes with the dialog
    const blob_t taken = key;
    close();
    answered(taken);
}

} // namespace app
