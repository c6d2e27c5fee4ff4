#pragma once

#include "config/setting.h"
#include "ui/toolkit/control.h"

namespace app {

// Whether there is a newer version than this one, as soon as the relay network has said which is the newest.
class install_status_t final : public column_t {
public:
    install_status_t(config_store_t& settings, const layout_t& layout);
    void refresh();

private:
    const setting_t<uint64_t> newest_;
    label_t is_newest_;
    text_link_t newer_;
};

} // namespace app
