#pragma once

#include "ui/settings/folder_setting.h"

namespace app {

// Which sessions are recorded by themselves, and where to. The administrator decides about those while nobody
// has logged in.
class recording_page_t final : public settings_page_t {
public:
    explicit recording_page_t(const settings_place_t& place);
};

} // namespace app
