#pragma once

#include "roster/wake_group.h"
#include "ui/settings/controls.h"
#include "ui/toolkit/list_view.h"

namespace app {

// Whether others may switch on this computer, and who.
class wol_page_t final : public settings_page_t {
public:
    explicit wol_page_t(const settings_place_t& place);
    ~wol_page_t() override;

private:
    void show();
    void show_lock();
    void add_row();
    void edit(uint32_t row);
    void finish(uint32_t row, const string_t& text);
    void remove_rows();
    void end_edit();
    void on_change(result_t result);

    array_t<uint32_t> ids_; // by the rows
    msg_port_t port_;
    wake_group_t group_;
    watched_setting_t<uint32_t> mode_;
    setting_options_t<uint32_t> modes_;
    list_view_t list_{{.columns = {{.grows = true, .is_editable = true}}}};
    button_t add_;
    button_t remove_;
    label_t trouble_;
};

} // namespace app
