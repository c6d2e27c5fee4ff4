#pragma once

#include "ui/settings/controls.h"

namespace app {

// How lists of files look.
class file_transfer_page_t final : public settings_page_t {
public:
    explicit file_transfer_page_t(const settings_place_t& place);

private:
    setting_check_t shows_parent_;
};

} // namespace app
