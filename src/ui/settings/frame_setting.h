#pragma once

#include "ui/settings/controls.h"
#include "ui/toolkit/number_entry.h"
#include "ui/toolkit/popup.h"

namespace app {

// The frame around a screen that somebody else sees. It can be switched on at once; how it looks is applied
// as a whole.
class frame_setting_t final : public column_t {
public:
    explicit frame_setting_t(const settings_place_t& place);
    bool is_changed() const { return is_touched_ || !opacity_.is_settled() || !shown_width_.is_settled(); }

private:
    void show();
    void touch() { is_touched_ = true; }
    void apply();

    const settings_place_t place_;
    bool is_touched_ = false; // what shows is the user's, and waits for his word
    watched_setting_t<uint32_t> mode_;
    watched_setting_t<color_t> color_; // its last byte is the opacity in percent
    watched_setting_t<uint32_t> width_;
    setting_check_t enabled_;
    color_choice_t shown_color_;
    number_entry_t opacity_, shown_width_;
    button_t apply_;
};

} // namespace app
