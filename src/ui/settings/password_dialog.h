#pragma once

#include "security/permission_profiles.h"
#include "ui/settings/page.h"
#include "ui/toolkit/choice_box.h"
#include "ui/toolkit/entry.h"

namespace app {

// Asks for a new password of one of the profiles, and says how good it is.
class new_password_dialog_t final : public dialog_t {
public:
    struct answer_t {
        string_t profile;
        string_t password; // "" for none: the user has changed his mind
    };
    // Names of profiles, of which the one with this index is chosen. The call comes when the dialog has gone.
    new_password_dialog_t(const settings_place_t& place, string_array_t profiles, uint32_t chosen,
                          callable_t<void(const answer_t&)> answered);
    void grab_focus() override; // for the password

private:
    void check();
    void accept();
    void answer(string_t password);

    const permission_profiles_t profiles_;
    const string_array_t names_;
    const callable_t<void(const answer_t&)> answered_;
    entry_t password_{{.is_secret = true}, {this, &new_password_dialog_t::accept}};
    entry_t again_{{.is_secret = true}, {this, &new_password_dialog_t::accept}};
    choice_box_t profile_;
    label_t verdict_{"", wrapped};
    column_t verdict_panel_{layout_t{.border = 3}};
    button_t ok_;
    button_t cancel_;
};

} // namespace app
