#include "ui/settings/file_transfer_page.h"

#include "ui/toolkit/texts.h"

namespace app {

file_transfer_page_t::file_transfer_page_t(const settings_place_t& place)
    : settings_page_t(place),
      shows_parent_(place, "kl.files.enable_parent_folder", {.text = tr("kl.cfg.ft.show")}) {
    add(section(tr("kl.cfg.ft.title"), shows_parent_));
}

} // namespace app
