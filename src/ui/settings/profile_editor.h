#pragma once

#include "security/permission_profiles.h"
#include "ui/settings/controls.h"
#include "ui/toolkit/choice_box.h"

namespace app {

// What others may do on this computer: the permission profiles, each with its password.
class profile_editor_t final : public column_t {
public:
    explicit profile_editor_t(const settings_place_t& place);
    ~profile_editor_t() override;

    bool can_set_password() const; // not where a customised build has fixed it
    void ask_for_password();

private:
    struct right_box_t {
        permission_id_t permission;
        std::unique_ptr<check_box_t> box;
    };
    struct action_t { // an entry of the list that is no profile
        const char* text;
        void (profile_editor_t::*run)();
    };

    void add_right(permission_id_t permission);
    void show();
    void show_profile();
    permission_profile_t read(const string_t& name) const;
    void choose();
    void select(const string_t& name);
    string_t selected() const { return names_.contains(selected_) ? selected_ : string_t(profile_default); }

    void set_password(const string_t& profile, const string_t& password);
    void drop_second_factor();
    void toggle_password();
    void toggle_enabled();
    void toggle_right(const right_box_t& right);
    void add_profile();
    void rename_profile();
    void remove_profile();

    const settings_place_t place_;
    const bool accepts_;
    string_array_t names_; // as the list shows them; texts can be the same
    std::vector<action_t> actions_;
    string_t selected_;
    choice_box_t choice_;
    check_box_t has_password_;
    button_t set_password_;
    check_box_t enabled_;
    std::vector<right_box_t> rights_;
    msg_port_t port_;
    permission_profiles_t profiles_; // the last member: its calls use the others
};

} // namespace app
