#include "ui/settings/vpn_page.h"

#include "base/net/address.h"
#include "base/text/utf8.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

entry_style_t address_style(const char* caption) {
    return {.caption = tr(caption), .caption_width = 110, .size = {300, -1}};
}

setting_entry_t<uint32_t>::form_t address_form() {
    return {.show = [](const uint32_t& address) { return ipv4_t(address).to_string(); },
            .read =
                [](const string_t& text) {
                    ipv4_t address;
                    return ipv4_parse(utf8_plain(text), address) ? std::optional(address.value())
                                                                 : std::nullopt;
                }};
}

} // namespace

vpn_page_t::vpn_page_t(const settings_place_t& place)
    : settings_page_t(place), starts_(place, "kl.vpn.auto_config", {this, &vpn_page_t::show}),
      start_box_(place, "kl.vpn.auto_config", {.text = tr("kl.cfg.vpn.auto_start")}),
      start_address_(place, "kl.vpn.start_ip", address_style("kl.cfg.vpn.start_ip"), address_form()),
      netmask_(place, "kl.vpn.default_netmask", address_style("kl.cfg.vpn.default_subnet"), address_form()) {
    addresses_.add(indented(aligned(0, 0, start_address_)), indented(aligned(0, 0, netmask_)));
    add(section(tr("kl.cfg.vpn.default"), start_box_, addresses_));
    show();
}

void vpn_page_t::show() {
    addresses_.set_enabled(starts_.get() && starts_.why_locked().is_empty());
}

} // namespace app
