#pragma once

#include "config/settings_map.h"
#include "ui/settings/controls.h"
#include "ui/settings/written_list.h"

namespace app {

// Who may connect, while the list is on: IDs, with wildcards, and aliases.
class access_list_t final : public column_t {
public:
    explicit access_list_t(const settings_place_t& place);
    ~access_list_t() override;

private:
    void show();
    void show_lock();
    void write(const string_t& before, const string_t& text);
    void tell(); // those who have read it

    config_store_t& settings_;
    const layer_id_t layer_;
    msg_port_t port_;
    settings_map_t entries_;
    watched_setting_t<bool> is_on_;
    setting_check_t restrict_;
    written_list_t list_;
};

} // namespace app
