#pragma once

#include "ui/settings/controls.h"

namespace app {

// How the VPN of a session begins.
class vpn_page_t final : public settings_page_t {
public:
    explicit vpn_page_t(const settings_place_t& place);
    bool is_changed() const override {
        return addresses_.is_enabled() && (start_address_.is_typed() || netmask_.is_typed());
    }

private:
    void show();

    watched_setting_t<bool> starts_;
    setting_check_t start_box_;
    setting_entry_t<uint32_t> start_address_, netmask_;
    column_t addresses_{{.spacing = 10}};
};

} // namespace app
