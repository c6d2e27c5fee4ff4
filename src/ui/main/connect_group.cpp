#include "ui/main/connect_group.h"

#include "ui/main/groups.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/field_name.h"
#include "ui/toolkit/texts.h"

namespace app {

connect_group_t::connect_group_t(application_t& application, callable_t<void()> call,
                                 callable_t<void(uint32_t)> call_for)
    : may_connect_(application.surroundings().settings, layer_id_t::none, "kl.features.connect"),
      is_open_(application.surroundings().settings, layer_id_t::user, "kl.ui.show_connect_group"),
      more_(application, call_buttons_t::place_t::page, std::move(call_for)),
      close_({.drawing = {"cross", 10, rule_grey}}, [this] { set_open(false); }) {
    name_field(close_, tr("kl.about.close"));
    constexpr char key[] = "kl.connect.connect";
    const color_t color = group_color(application.surroundings().settings, "kl.ui.connect_group.color");
    auto title = group_title(key, color);
    title->add(centered(close_));
    open_group_ = accented(
        color,
        group_size,
        column({.spacing = 8, .border = 10},
               std::move(title),
               label(tr("kl.connect.connect.help"), small_text),
               address_,
               row({.spacing = 5},
                   filler(),
                   more_,
                   column({},
                          gap({120, 0}), // or more, for larger letters
                          button(tr("kl.connect.connect.btn"), std::move(call), filled(accept_green))))));
    closed_group_ = accented(color,
                             {single_tile.width, -1},
                             column({.border = 10},
                                    link_area(row({.spacing = 5},
                                                  label(tr(key), {.font = "DejaVu Sans 14", .color = color}),
                                                  centered(image({"chevron_down", 14, rule_grey})),
                                                  filler()),
                                              [this] {
                                                  set_open(true);
                                                  address_.grab_focus();
                                              })));
    add(grow(*open_group_), grow(*closed_group_));
    refresh();
}

void connect_group_t::refresh() {
    const bool is_open = is_open_.get();
    open_group_->set_visible(is_open);
    closed_group_->set_visible(!is_open);
    close_.set_visible(!is_open_.is_fixed());
    set_visible(may_connect_.get() && (is_open || !is_open_.is_fixed()));
    more_.refresh();
}

void connect_group_t::set_open(bool on) {
    is_open_.set(on);
    refresh(); // nobody tells where the setting can't be stored
}

} // namespace app
