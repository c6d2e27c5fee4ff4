#include "ui/settings/capture_page.h"

#include "ui/toolkit/texts.h"

namespace app {

capture_page_t::capture_page_t(const settings_place_t& place)
    : settings_page_t(place),
      damage_(place, "kl.image.use_xdamage", {.text = tr("kl.cfg.capture.x11_xdamage")}),
      workaround_(place, "kl.image.use_xdamage_hack",
                  {.text = tr("kl.cfg.capture.x11_xdamage_hack"), .needs = "kl.image.use_xdamage"}) {
    add(section(tr("kl.cfg.capture.x11"),
                damage_,
                indented(workaround_),
                label(tr("kl.cfg.capture.x11_xdamage_hint"), wrapped)));
}

} // namespace app
