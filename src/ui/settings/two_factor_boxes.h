#pragma once

#include "security/permission_profiles.h"
#include "ui/settings/controls.h"

namespace app {

// Whether logins need a code, too, and which of them.
class two_factor_boxes_t final : public column_t {
public:
    explicit two_factor_boxes_t(const settings_place_t& place);
    ~two_factor_boxes_t() override;

private:
    void show();
    void toggle();
    void toggle_way(uint32_t way, const check_box_t& box);

    const settings_place_t place_;
    check_box_t enabled_;
    check_box_t remembered_;
    check_box_t restart_;
    const callable_t<void()> changed_{this, &two_factor_boxes_t::show};
    watched_setting_t<bool> feature_;
    watched_setting_t<string_t> key_;
    watched_setting_t<uint32_t> ways_;
    msg_port_t port_;
    permission_profiles_t profiles_; // the last member: its calls use the others
};

} // namespace app
