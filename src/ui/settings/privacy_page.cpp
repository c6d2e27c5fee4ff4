#include "ui/settings/privacy_page.h"

#include "base/files/directories.h"
#include "desktop/wallpaper.h"
#include "ui/settings/wallpaper_setting.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

enum name_t : uint32_t { of_account = 1, own = 2 };
enum preview_t : uint32_t { screen = 0, wallpaper = 1, nothing = 3 };

} // namespace

privacy_page_t::privacy_page_t(const settings_place_t& place)
    : settings_page_t(place), name_kind_(place, "kl.privacy.name.show",
                                         {{of_account, tr("kl.cfg.priv.name.acc")},
                                          {own,
                                           tr("kl.cfg.priv.name.user"),
                                           {},
                                           [this] {
                                               name_.set_visible(true);
                                               name_.grab_focus();
                                           }}}),
      shown_name_(place, "kl.privacy.name.show", [this] { name_.set_visible(shown_name_.get() == own); }),
      name_(place, "kl.privacy.name", {}), picture_(place),
      preview_(place, "kl.privacy.bkgnd.show",
               {{nothing, tr("kl.cfg.priv.bkgnd.none")},
                {screen, tr("kl.cfg.priv.bkgnd.scrshot")},
                {wallpaper, tr("kl.cfg.priv.bkgnd.acc")}}),
      previewed_(place, "kl.privacy.bkgnd.show", {this, &privacy_page_t::show_preview}),
      preview_picture_(place.application), screenshots_(place, {.choice_key = "kl.privacy.scrshot.path_cfg",
                                                                .folder_key = "kl.privacy.scrshot.path",
                                                                .usual_folder = pictures_path(""),
                                                                .usual = tr("kl.cfg.priv.scrshot.auto"),
                                                                .custom = tr("kl.cfg.priv.scrshot.user")}),
      chat_(place, {.choice_key = "kl.privacy.chat.path_cfg",
                    .folder_key = "kl.privacy.chat.path",
                    .usual_folder = documents_path("Kelvane"),
                    .nowhere = tr("kl.cfg.priv.chat.none"),
                    .usual = tr("kl.cfg.priv.chat.auto"),
                    .custom = tr("kl.cfg.priv.chat.user")}),
      frame_(place) {
    const auto is_on = [&place](const char* key) { return place.settings.is_on(key); };
    name_.set_visible(shown_name_.get() == own);
    name_.on_leave([this] {
        if (name_.text().is_empty()) // nobody is called so
            shown_name_.set(of_account);
    });
    name_field(name_, tr("kl.cfg.priv.name"));
    add(section(tr("kl.cfg.priv.name"), name_kind_, indented(name_)),
        section(tr("kl.cfg.priv.image"), picture_));
    if (is_on("kl.features.accept"))
        add(section(tr("kl.cfg.priv.bkgnd"),
                    row({.spacing = 20}, grow(preview_), aligned(0.5, 0, preview_picture_))));
    if (is_on("kl.features.connect"))
        add(section(tr("kl.cfg.priv.scrshot"), screenshots_));
    add(section(tr("kl.cfg.priv.chat"), chat_));
    if (is_on("kl.features.screen_frame") && is_on("kl.features.connect") && is_on("kl.features.accept"))
        add(section(tr("kl.cfg.priv.screen_frame"), frame_));
    if (is_on("kl.features.wallpaper") && is_on("kl.features.accept"))
        add(section(tr("kl.cfg.priv.wallpaper"), std::make_unique<wallpaper_setting_t>(place)));
    show_preview();
}

void privacy_page_t::show_preview() {
    if (previewed_.get() == wallpaper)
        preview_picture_.show(current_wallpaper_path);
    else
        preview_picture_.show_nothing();
}

} // namespace app
