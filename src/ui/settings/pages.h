#pragma once

#include <span>

#include "ui/settings/page.h"

namespace app {

// One page of the settings: a row of the table in pages.cpp.
struct settings_row_t {
    // Which windows have it. The pages of both are those of the whole computer: their settings go to
    // system.conf, all others to the user's own file. Where each has its own settings, so they do, too.
    enum class windows_t { user, both, each };

    uint32_t number; // see names.h
    const char* title;
    const char* drawing;
    std::vector<const char*> switches; // all must be on
    windows_t windows;
    std::unique_ptr<settings_page_t> (*make)(const settings_place_t& place);
    const char* unlock = nullptr; // on the button of a page that only the administrator can change
    bool is_apart = false;        // from those before it
};
std::span<const settings_row_t> settings_rows(); // in the order of the list

// A customised build and an administrator can switch pages off.
bool offers_settings(const config_store_t& settings, uint32_t number);
bool offers_password(const config_store_t& settings); // to who wants one for unattended access

} // namespace app
