#include "ui/settings/profile_dialog.h"

#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

profile_dialog_t::profile_dialog_t(question_t question)
    : dialog_t(
          {.drawing = {"policies", 32}, .title = question.title, .accent = warning_amber, .is_form = true}),
      question_(std::move(question)), choice_({}, {this, &profile_dialog_t::check}),
      name_({}, {this, &profile_dialog_t::confirm}),
      confirm_(question_.confirm, {this, &profile_dialog_t::confirm},
               filled(accept_green, dialog_button.size)),
      cancel_(tr("kl.dlg.cancel"), {this, &dialog_t::close}, dialog_button) {
    name_field(choice_, tr("kl.cfg.sec.perm.permission_profile"));
    name_field(name_, tr("kl.abook.dlg.new_name"));
    name_.on_change({this, &profile_dialog_t::check});
    choice_.ask_for(150);
    choice_.set_texts(question_.names);
    if (!question_.names.is_empty())
        choice_.choose(0);
    choice_.set_visible(!question_.names.is_empty());
    name_.set_visible(question_.asks_for_name);
    set_content(choice_, name_, error_);
    set_buttons(confirm_, cancel_);
    on_escape({this, &dialog_t::close});
    check();
}

void profile_dialog_t::grab_focus() {
    question_.asks_for_name ? name_.grab_focus() : choice_.grab_focus();
}

void profile_dialog_t::check() {
    error_.set_text("");
    confirm_.set_enabled(!question_.asks_for_name || !name_.text().is_empty());
}

void profile_dialog_t::confirm() {
    if (!confirm_.is_enabled())
        return;
    const string_t error = question_.apply(choice_.chosen().value_or(0), name_.text());
    if (error.is_empty())
        close();
    else
        error_.set_text(error);
}

} // namespace app
