#include "ui/main/groups.h"

#include "config/setting.h"
#include "desktop/open.h"
#include "ui/toolkit/control.h"
#include "ui/toolkit/image.h"
#include "ui/toolkit/texts.h"

namespace app {

color_t group_color(config_store_t& settings, const char* key) {
    return setting_t<color_t>(settings, layer_id_t::none, key).get();
}

std::unique_ptr<row_t> group_title(const string_t& key, color_t color) {
    auto help = link_area(image({"help", 16, rule_grey}),
                          [key] { open_link(translations().translate_key_hashed(key + ".help.href")); });
    help->set_tooltip(tr("kl.connect.webhelp"));
    return row({.spacing = 5},
               label(tr(key), {.font = "DejaVu Sans 14", .color = color}),
               centered(std::move(help)),
               filler());
}

} // namespace app
