#pragma once

#include "ui/settings/page.h"

namespace app {

class about_page_t final : public settings_page_t {
public:
    explicit about_page_t(const settings_place_t& place);
};

} // namespace app
