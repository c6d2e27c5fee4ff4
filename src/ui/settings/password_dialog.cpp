#include "ui/settings/password_dialog.h"

#include "security/password_strength.h"
#include "security/profile_names.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr color_t refused = rgb(255, 144, 144), medium = rgb(255, 255, 144), safe = rgb(144, 255, 144);

} // namespace

new_password_dialog_t::new_password_dialog_t(const settings_place_t& place, string_array_t profiles,
                                             uint32_t chosen, callable_t<void(const answer_t&)> answered)
    : dialog_t({.drawing = {"key", 32},
                .title = tr("kl.connect.share.set_passwd"),
                .accent = warning_amber,
                .is_form = true}),
      profiles_(place.settings), names_(std::move(profiles)), answered_(std::move(answered)),
      ok_(tr("kl.dlg.ok"), {this, &new_password_dialog_t::accept}, filled(accept_green, dialog_button.size)),
      cancel_(
          tr("kl.cfg.sec.password_cancel_btn"), [this] { answer({}); }, dialog_button) {
    profile_.ask_for(150);
    profile_.set_texts(profile_choices(names_, translations()));
    profile_.choose(chosen);
    password_.on_change({this, &new_password_dialog_t::check});
    again_.on_change({this, &new_password_dialog_t::check});
    verdict_panel_.add(verdict_);
    ok_.set_enabled(false);
    set_content(label(tr("kl.cfg.sec.access.passwd")),
                password_,
                label(tr("kl.cfg.sec.access.conf_passwd")),
                again_,
                label(tr("kl.cfg.sec.perm.permission_profile") + ":"),
                profile_,
                verdict_panel_);
    set_buttons(ok_, cancel_);
    on_escape([this] { answer({}); });
}

void new_password_dialog_t::grab_focus() {
    password_.grab_focus();
}

void new_password_dialog_t::check() {
    const string_t first = password_.text(), second = again_.text();
    const string_t& longer = first.length() > second.length() ? first : second;
    const bool is_whole = !first.is_empty() && !second.is_empty();
    const password_strength_t strength = password_strength(longer);
    const auto say = [this](const char* text, color_t color, bool is_good) {
        verdict_.set_text(tr(text));
        verdict_panel_.set_panel({.background = color});
        ok_.set_enabled(is_good);
    };
    if (is_whole && first != second)
        say("kl.cfg.sec.access.not_matching", refused, false);
    else if (strength == password_strength_t::weak)
        say("kl.cfg.sec.strength.weak", refused, false);
    else if (profiles_.password_in_use(longer))
        say("kl.cfg.sec.strength.already_in_use", refused, false);
    else if (strength == password_strength_t::safe)
        say("kl.cfg.sec.strength.safe", safe, is_whole);
    else
        say("kl.cfg.sec.strength.medium", medium, is_whole);
}

void new_password_dialog_t::accept() {
    if (ok_.is_enabled())
        answer(password_.text());
}

void new_password_dialog_t::answer(string_t password) {
    const callable_t<void(const answer_t&)> answered = answered_; // which goes with the dialog
    const answer_t answer{names_.at(profile_.chosen().value_or(0)), std::move(password)};
    close();
    answered(answer);
}

} // namespace app
