/*
 * Keeps three check boxes in step with the stored settings. The boxes hold no state of their own:
 * show() works everything out again from the store, and changes to the watched settings or to the
 * password profiles lead back to it. Ticking the first box takes a detour through a dialog that
 * has to deliver a key, while the other two change single bits of a shared number.
 */
#include "ui/settings/two_factor_boxes.h"

#include "security/two_factor.h"
#include "session/service/admission_rules.h"
#include "ui/settings/two_factor_dialog.h"
#include "ui/toolkit/texts.h"

namespace app {

two_factor_boxes_t::two_factor_boxes_t(const settings_place_t& place)
    : column_t({.spacing = 10}), place_(place),
      enabled_(tr("kl.cfg.sec.two_factor_auth.enable"), {this, &two_factor_boxes_t::toggle}),
      remembered_(tr("kl.cfg.sec.two_factor_auth.permanent_token"),
                  [this] { toggle_way(remembered_way, remembered_); }),
      restart_(tr("kl.cfg.sec.two_factor_auth.volatile_token"),
               [this] { toggle_way(restart_way, restart_); }),
      feature_(place, "kl.features.two_factor_auth", changed_),
      key_(place, "kl.vorlix.two_factor_key", changed_),
      ways_(place, "kl.security.two_factor_auth_flags", changed_), port_(place.application.surroundings().ui),
      profiles_(place.settings, [this] { port_.post(changed_); }) {
    add(enabled_, indented(remembered_), indented(restart_));
    port_.open();
    show();
}

// The port closes while the boxes still exist, since a posted show() would use them.
two_factor_boxes_t::~two_factor_boxes_t() {
    port_.close();
}

void two_factor_boxes_t::show() {
    const bool is_on = two_factor_is_enabled(place_.settings);
    // Where both settings are locked, the reason given is that of the feature.
    const string_t why = feature_.why_locked().is_empty() ? key_.why_locked() : feature_.why_locked();
    const bool is_open = why.is_empty() && !profiles_.has_fixed_password();
    enabled_.set_on(is_on);
    // Passwords are required for switching on only: without any, a factor that is on can still be
    // switched off.
    const bool needs_password = !is_on && !profiles_.has_passwords(); // to which it adds
    enabled_.set_enabled(is_open && !needs_password);
    enabled_.set_tooltip(why.is_empty() && needs_password ? tr("kl.cfg.sec.two_factor_auth.needs_password")
                                                          : why);
    // These boxes show their stored bits even while the factor is off; they just can't be changed
    // then.
    for (const auto& [box, way] : {std::pair(&remembered_, remembered_way), {&restart_, restart_way}}) {
        box->set_on((ways_.get() & way) != 0);
        box->set_enabled(is_on && is_open && ways_.why_locked().is_empty());
        box->set_tooltip(ways_.why_locked());
    }
}

void two_factor_boxes_t::toggle() {
    const auto store = [this](const blob_t& key) {
        (void)two_factor_key_store(place_.settings, key);
        show();
    };
    // Read before show(), which sets the box back to what is stored.
    const bool is_wanted = enabled_.is_on();
    show(); // nothing has changed yet, and the dialog can go without an answer
    // An empty key is what switches the factor off, and it needs no dialog.
    if (!is_wanted)
        return store({});
    place_.dialogs.show_dialog(std::make_unique<two_factor_dialog_t>(
        place_, [this, store](const blob_t& key) { key.is_empty() ? show() : store(key); }));
}

// Changes one bit and keeps the others: with flags 3, clearing way 1 leaves 2.
void two_factor_boxes_t::toggle_way(uint32_t way, const check_box_t& box) {
    ways_.set(box.is_on() ? ways_.get() | way : ways_.get() & ~way);
}

} // namespace app
