#pragma once

#include "config/settings_map.h"
#include "ui/settings/controls.h"
#include "ui/toolkit/list_view.h"

namespace app {

// Who may connect, while the list is on: IDs, with wildcards, and aliases.
class access_list_t final : public column_t {
public:
    explicit access_list_t(const settings_place_t& place);
    ~access_list_t() override;

private:
    void show();
    void show_lock();
    void add_row();
    void edit(uint32_t row);
    void finish(uint32_t row, const string_t& text);
    void cancel();
    void remove_rows();
    void tell(); // those who have read it

    config_store_t& settings_;
    const layer_id_t layer_;
    string_array_t names_; // by the rows
    msg_port_t port_;
    settings_map_t entries_;
    watched_setting_t<bool> is_on_;
    setting_check_t restrict_;
    list_view_t list_{{.columns = {{.grows = true, .is_editable = true}}}};
    button_t add_;
    button_t remove_;
};

} // namespace app
