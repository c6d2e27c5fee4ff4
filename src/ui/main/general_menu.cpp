#include "ui/main/general_menu.h"

#include "desktop/open.h"
#include "ui/settings/names.h"
#include "ui/toolkit/texts.h"

namespace app {

std::vector<menu_item_t> general_items(page_frame_t& window) {
    const auto page = [&window](const char* text,
                                const char* drawing,
                                main_page_kind_t kind,
                                std::vector<const char*>
                                    switches,
                                uint32_t section = 0) {
        return menu_item_t{.text = tr(text),
                           .drawing = {drawing},
                           .chosen = [&window, kind, section] { window.show_page(kind, section); },
                           .is_visible =
                               [&window, switches] {
                                   const config_store_t& settings =
                                       window.application().surroundings().settings;
                                   return std::ranges::all_of(
                                       switches, [&](const char* key) { return settings.is_on(key); });
                               }};
    };
    using enum main_page_kind_t;
    return {
        {},
        page("kl.menu.settings", "gear", settings, {"kl.ui.cfg_enabled"}, settings_number::interface),
        page("kl.menu.address_book",
             "book",
             address_book,
             {"kl.features.address_book", "kl.features.connect"}),
        page("kl.menu.session_player", "recordings", recordings, {"kl.ui.cfg_enable_recording"}),
        {.text = tr("kl.menu.help"),
         .drawing = {"help"},
         .chosen = [] { open_link(translations().translate_key_hashed("kl.menu.help.href")); }},
        page("kl.menu.about", "information", settings, {}, settings_number::about),
        {},
        {.text = tr("kl.menu.quit"), .drawing = {"power"}, .chosen = [&window] { window.close_window(); }}};
}

} // namespace app
