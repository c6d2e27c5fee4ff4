#pragma once

#include "ui/settings/controls.h"

namespace app {

// How the VPN of a session begins.
class vpn_page_t final : public settings_page_t {
public:
    explicit vpn_page_t(const settings_place_t& place);

private:
    void show();

    watched_setting_t<bool> starts_;
    setting_check_t start_box_;
    setting_entry_t<uint32_t> start_address_, netmask_;
    column_t addresses_{{.spacing = 10}};
};

} // namespace app
