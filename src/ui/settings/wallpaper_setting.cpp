#include "ui/settings/wallpaper_setting.h"

#include "desktop/wallpaper.h"
#include "ui/toolkit/texts.h"

namespace app {

wallpaper_setting_t::wallpaper_setting_t(const settings_place_t& place)
    : row_t({.spacing = 20}), mode_(place, "kl.privacy.wallpaper.mode", {this, &wallpaper_setting_t::show}),
      color_(place, "kl.privacy.wallpaper.color", {this, &wallpaper_setting_t::show}),
      path_(place, "kl.privacy.wallpaper.path", {this, &wallpaper_setting_t::show}),
      options_(place, "kl.privacy.wallpaper.mode",
               {{unchanged, tr("kl.cfg.priv.wallpaper.unchanged")},
                {color, tr("kl.cfg.priv.wallpaper.color")},
                {picture, tr("kl.cfg.priv.wallpaper.picture")}}),
      choose_(
          tr("kl.cfg.priv.button.choose"), [this] { dialog_.show(*this, path_.get()); }, quiet({200, 30})),
      shown_color_(black), preview_(place.application),
      dialog_({.title = tr("kl.cfg.open"),
               .confirm = tr("kl.cfg.open"),
               .cancel = tr("kl.dlg.cancel"),
               .filter = tr("kl.cfg.priv.wallpaper.picture"),
               .pattern = "*.jpeg;*.jpg;*.png;*.gif;*.JPEG;*.JPG;*.PNG;*.GIF"}, // as cameras write them
              [this](const string_t& path) { path_.set(path); }) {
    for (const color_t offered : {rgb(0, 0, 1), rgb(3, 133, 117), rgb(0, 99, 178), rgb(126, 115, 96)}) {
        swatches_.push_back(
            std::make_unique<color_swatch_t>(offered, [this, offered] { color_.set(offered); }));
        swatches_.back()->set_tooltip(offered.to_string().substr(0, 7));
        colors_.add(*swatches_.back());
    }
    shown_color_.set_size({152, 108});
    shown_color_.set_enabled(false); // it only shows
    add(grow(column({.spacing = 10},
                    label(tr("kl.cfg.priv.wallpaper.hint"), wrapped),
                    options_,
                    indented(aligned(0, 0, choose_)),
                    indented(colors_))),
        aligned(0.5, 0, shown_color_),
        aligned(0.5, 0, preview_));
    show();
}

void wallpaper_setting_t::show() {
    const uint32_t mode = mode_.get();
    const string_t path = path_.get();
    choose_.set_visible(mode == picture);
    choose_.set_enabled(path_.why_locked().is_empty());
    colors_.set_visible(mode == color);
    colors_.set_enabled(color_.why_locked().is_empty());
    shown_color_.set_visible(mode == color);
    shown_color_.set_color(color_.get());
    preview_.set_visible(mode != color);
    if (mode == picture)
        preview_.show([path] { return path.is_empty() ? current_wallpaper_path() : path; });
    else
        preview_.show_nothing();
}

} // namespace app
