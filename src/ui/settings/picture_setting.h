#pragma once

#include "ui/settings/controls.h"
#include "ui/toolkit/file_dialog.h"

namespace app {

// The picture under which others see this user: none, that of the account, or one of his own.
class picture_setting_t final : public row_t {
public:
    explicit picture_setting_t(const settings_place_t& place);

private:
    enum choice_t : uint32_t { none, of_account, own };
    void show();
    void ask();
    void take(const string_t& path);

    const settings_place_t place_;
    watched_setting_t<uint32_t> choice_;
    watched_setting_t<bool> trigger_; // has changed with the file
    radio_group_t group_;
    radio_option_t none_, account_, own_;
    button_t choose_;
    label_t error_{"", {.color = alert_red, .wraps = true}};
    image_t image_;
    file_dialog_t dialog_;
};

} // namespace app
