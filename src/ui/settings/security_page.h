/*
 * Declares a settings page that owns its controls as members, each built from the same settings
 * place.
 */
#pragma once

#include "ui/settings/access_list.h"
#include "ui/settings/profile_editor.h"
#include "ui/settings/two_factor_boxes.h"

namespace app {

// Who may reach this computer, and how.
class security_page_t final : public settings_page_t {
public:
    explicit security_page_t(const settings_place_t& place);
    void show_part(uint32_t number) override;
    // A typed timeout counts as unsaved only while its field is enabled, so nobody is asked about
    // a value that switching the mode off has made idle.
    bool is_changed() const override { return timeout_.is_enabled() && timeout_.is_typed(); }

private:
    void show_timeout();

    setting_options_t<uint32_t> requests_;
    setting_check_t allow_token_;
    button_t clear_tokens_;
    two_factor_boxes_t two_factor_;
    profile_editor_t profiles_;
    access_list_t access_list_;
    setting_check_t discovery_;
    setting_check_t hidden_;
    setting_check_t disconnect_;
    setting_entry_t<uint32_t> timeout_;
    button_t apply_;
    watched_setting_t<bool> disconnects_;
    setting_check_t online_status_;
};

} // namespace app
