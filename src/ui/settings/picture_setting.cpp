#include "ui/settings/picture_setting.h"

#include <cstdio>

#include "base/files/directories.h"
#include "feature/local_identity.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr extent_t stored_size = {65, 65}, shown_size = {112, 112};

// The old one stays until the new one is whole.
bool store_own(const picture_t& picture) {
    const string_t path = user_config_path("user.png"), fresh = path + ".new";
    return picture.squared().scaled(stored_size).save_png(fresh) &&
           std::rename(fresh.c_str(), path.c_str()) == 0;
}

} // namespace

picture_setting_t::picture_setting_t(const settings_place_t& place)
    : row_t({.spacing = 20}), place_(place),
      choice_(place, "kl.privacy.image.show", {this, &picture_setting_t::show}),
      trigger_(place, "kl.privacy.trigger", {this, &picture_setting_t::show}),
      none_(tr("kl.cfg.priv.image.none"), group_, [this] { choice_.set(none); }),
      account_(tr("kl.cfg.priv.image.acc"), group_, [this] { choice_.set(of_account); }),
      own_(tr("kl.cfg.priv.image.user"), group_, {this, &picture_setting_t::ask}),
      choose_(tr("kl.cfg.priv.button.choose"), {this, &picture_setting_t::ask}, quiet({200, 30})),
      dialog_({.title = tr("kl.cfg.open"),
               .confirm = tr("kl.cfg.open"),
               .cancel = tr("kl.dlg.cancel"),
               .filter = tr("kl.cfg.priv.wallpaper.picture")},
              {this, &picture_setting_t::take}) {
    add(grow(column({.spacing = 10}, none_, account_, own_, indented(aligned(0, 0, choose_)), error_)),
        aligned(0.5, 0, image_));
    show();
}

void picture_setting_t::show() {
    const uint32_t choice = choice_.get();
    none_.set_on(choice == none);
    account_.set_on(choice == of_account);
    own_.set_on(choice == own);
    choose_.set_enabled(choice == own);
    const picture_t picture = decode_picture(local_identity_picture(place_.settings).bytes());
    if (picture.is_set())
        image_.set(picture.scaled(shown_size));
    else
        image_.set(drawing_t{"person", shown_size.width});
    const string_t why = choice_.why_locked();
    set_enabled(why.is_empty());
    set_tooltip(why);
}

void picture_setting_t::ask() {
    error_.set_text("");
    show(); // nothing has changed yet
    dialog_.show(*this);
}

void picture_setting_t::take(const string_t& path) {
    const picture_t picture = load_picture(path);
    if (!picture.is_set() || !store_own(picture)) {
        log_write_l4("settings", "%S doesn't become the user's picture", path);
        return error_.set_text(tr("kl.cfg.priv.image.failed"));
    }
    const config_batch_t batch(place_.settings);
    choice_.set(own);
    trigger_.set(!trigger_.get()); // for all who show it
}

} // namespace app
