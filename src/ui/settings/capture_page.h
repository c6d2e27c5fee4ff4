#pragma once

#include "ui/settings/controls.h"

namespace app {

// How the screen of this computer is watched for changes.
class capture_page_t final : public settings_page_t {
public:
    explicit capture_page_t(const settings_place_t& place);

private:
    setting_check_t damage_;
    setting_check_t workaround_;
};

} // namespace app
