#include "ui/settings/display_page.h"

#include "ui/toolkit/texts.h"

namespace app {

display_page_t::display_page_t(const settings_place_t& place)
    : settings_page_t(place), quality_(place, "kl.image.quality_preset",
                                       {{0, tr("kl.cfg.video.qual.best")},
                                        {1, tr("kl.cfg.video.qual.balanced")},
                                        {2, tr("kl.cfg.video.qual.fast")}}),
      cursor_(place, "kl.image.show_remote_cursor_option",
              {{0, tr("kl.cfg.video.fx.show_remote_cursor.disabled")},
               {1, tr("kl.cfg.video.fx.show_remote_cursor.enabled")},
               {2, tr("kl.cfg.video.fx.show_remote_cursor.auto")}}),
      suppress_keys_(
          place, "kl.image.suppress_keys",
          {.text = tr("kl.cfg.video.fx.suppress_keys"), .tooltip = tr("kl.cfg.video.tooltip.suppress_keys")}),
      follow_cursor_(place, "kl.image.follow_remote_cursor",
                     {.text = tr("kl.cfg.video.fx.follow_remote_cursor")}),
      follow_focus_(place, "kl.image.follow_remote_focus",
                    {.text = tr("kl.cfg.video.fx.follow_remote_focus"), .is_number = true}),
      view_(place, "kl.image.viewmode",
            {{0, tr("kl.cfg.video.view.orig"), tr("kl.cfg.video.tooltip.orig")},
             {1, tr("kl.cfg.video.view.shrink"), tr("kl.cfg.video.tooltip.shrink")},
             {2, tr("kl.cfg.video.view.stretch"), tr("kl.cfg.video.tooltip.stretch")}}),
      remember_(place, "kl.session.remember_settings",
                {{false, tr("kl.cfg.default_session_settings")},
                 {true, tr("kl.cfg.remember_session_settings"), tr("kl.cfg.remember_hint")}}) {
    if (place.settings.is_on("kl.features.connect"))
        add(section(tr("kl.cfg.video.qual"), quality_),
            section(tr("kl.cfg.video.gizmo"), cursor_, suppress_keys_, follow_cursor_, follow_focus_),
            section(tr("kl.cfg.video.view"), view_));
    add(section(tr("kl.cfg.remember"), remember_));
}

} // namespace app
