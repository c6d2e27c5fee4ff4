#pragma once

#include "roster/wake_group.h"
#include "ui/settings/controls.h"
#include "ui/settings/written_list.h"

namespace app {

// Whether others may switch on this computer, and who.
class wol_page_t final : public settings_page_t {
public:
    explicit wol_page_t(const settings_place_t& place);

private:
    void show();
    void show_lock();
    void show_trouble(result_t result);
    void on_change(result_t result);

    wake_group_t group_;
    watched_setting_t<uint32_t> mode_;
    setting_options_t<uint32_t> modes_;
    written_list_t list_;
    label_t trouble_;
};

} // namespace app
