#pragma once

#include "ui/settings/controls.h"

namespace app {

// How sessions with other computers begin.
class display_page_t final : public settings_page_t {
public:
    explicit display_page_t(const settings_place_t& place);

private:
    setting_options_t<uint32_t> quality_;
    setting_options_t<uint32_t> cursor_;
    setting_check_t suppress_keys_;
    setting_check_t follow_cursor_;
    setting_check_t follow_focus_;
    setting_options_t<uint32_t> view_;
    setting_options_t<bool> remember_;
};

} // namespace app
