#pragma once

#include "ui/settings/controls.h"
#include "ui/toolkit/choice_box.h"

namespace app {

// The language, and what the windows show.
class interface_page_t final : public settings_page_t {
public:
    explicit interface_page_t(const settings_place_t& place);

private:
    void show_language();
    void choose_language();
    void show_alias();
    void restart();

    watched_setting_t<bool> is_automatic_;
    watched_setting_t<string_t> language_;
    const bool was_automatic_; // when the page was made, as the windows are now
    const string_t old_language_;
    choice_box_t languages_;
    button_t restart_;
    watched_setting_t<string_t> alias_;
    label_t alias_text_;
    button_t choose_alias_;
    setting_check_t shows_id_;
    setting_check_t asks_for_comment_;
    setting_check_t rises_on_chat_;
    setting_check_t begins_with_book_;
    setting_check_t hides_column_;
    setting_check_t shows_connect_;
};

} // namespace app
