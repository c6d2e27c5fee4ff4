#include "ui/main/call_buttons.h"

#include "tunnels/tun_device.h"
#include "ui/main/groups.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/icon_button.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

struct way_t {
    const char* name;
    const char* drawing;
    const char* feature; // a setting
    uint32_t channels;
    bool (*can_be_used)(const application_t& application) = nullptr; // now
    const char* why_not = nullptr;
};

const way_t ways[] = {
    {"kl.abook.item.menu.file_manager", "folder", "kl.features.file_manager", files_call},
    {"kl.abook.item.menu.vpn",
     "vpn",
     "kl.features.vpn",
     vpn_call,
     call_buttons_t::can_use_vpn,
     "kl.vpn.linux.hint"},
};

} // namespace

call_buttons_t::call_buttons_t(application_t& application, place_t place, callable_t<void(uint32_t)> call)
    : row_t({.spacing = 5}), application_(application) {
    for (size_t i = 0; i < std::size(ways); ++i) {
        const way_t& way = ways[i];
        if (!application.surroundings().settings.is_on(way.feature))
            continue;
        const callable_t<void()> clicked = [call, &way] { call(way.channels); };
        std::unique_ptr<widget_t> made;
        if (place == place_t::bar)
            made = std::make_unique<icon_button_t>(tool(way.drawing), clicked);
        else
            made = app::button(
                "", clicked, {.drawing = {way.drawing}, .fill = quiet_grey, .has_outline = false});
        name_field(*made, tr(way.name)); // the tooltip may tell at length why it can't be used
        add(centered(*made));
        buttons_.push_back({i, std::move(made)});
    }
}

bool call_buttons_t::can_use_vpn(const application_t& application) {
    return application.has_root_service() && tun_device_t::is_available();
}

void call_buttons_t::refresh() {
    for (const button_t& button : buttons_) {
        const way_t& way = ways[button.row];
        const bool can_be_used = !way.can_be_used || way.can_be_used(application_);
        button.widget->set_enabled(can_be_used);
        button.widget->set_tooltip(tr(can_be_used ? way.name : way.why_not));
    }
}

} // namespace app
