#include "ui/settings/frame_setting.h"

#include <algorithm>

#include "ui/toolkit/texts.h"

namespace app {

namespace {

number_style_t style(const char* caption) {
    return {.caption = tr(caption), .caption_width = 130};
}

} // namespace

frame_setting_t::frame_setting_t(const settings_place_t& place)
    : column_t({.spacing = 10}), place_(place),
      mode_(place, "kl.privacy.screen_frame.mode", {this, &frame_setting_t::show}),
      color_(place, "kl.privacy.screen_frame.color.watched", {this, &frame_setting_t::show}),
      width_(place, "kl.privacy.screen_frame.width", {this, &frame_setting_t::show}),
      enabled_(place, "kl.privacy.screen_frame.mode",
               {.text = tr("kl.cfg.priv.screen_frame.enable"), .is_number = true}),
      shown_color_(color_.get(), [this](color_t) { touch(); }),
      opacity_(style("kl.cfg.priv.screen_frame.opacity"), {this, &frame_setting_t::touch}),
      shown_width_(style("kl.cfg.priv.screen_frame.width"), {this, &frame_setting_t::touch}),
      apply_(tr("kl.dlg.apply"), {this, &frame_setting_t::apply}, {.size = {150, 30}}) {
    shown_color_.set_size({100, 24});
    for (number_entry_t* const number : {&opacity_, &shown_width_})
        number->set_size({240, -1});
    shown_color_.set_tooltip(tr("kl.cfg.priv.screen_frame.color"));
    add(enabled_,
        indented(row({.spacing = 10}, label(tr("kl.cfg.priv.screen_frame.color")), shown_color_)),
        indented(aligned(0, 0, opacity_)),
        indented(aligned(0, 0, shown_width_)),
        indented(aligned(0, 0, apply_)));
    show();
}

void frame_setting_t::show() {
    if (!is_changed()) {
        const color_t color = color_.get();
        shown_color_.set_color({color.red, color.green, color.blue, 255});
        opacity_.set_value(color.alpha);
        shown_width_.set_value(static_cast<int32_t>(std::min(width_.get(), 100u)));
    }
    const bool is_on = mode_.get() == 1;
    const string_t why = color_.why_locked(), why_not_wider = width_.why_locked();
    for (widget_t* const widget : std::initializer_list<widget_t*>{&shown_color_, &opacity_})
        widget->set_enabled(is_on && why.is_empty());
    shown_width_.set_enabled(is_on && why_not_wider.is_empty());
    apply_.set_enabled(is_on && (why.is_empty() || why_not_wider.is_empty()));
    opacity_.set_tooltip(why);
    shown_width_.set_tooltip(why_not_wider);
}

void frame_setting_t::apply() {
    const color_t color = shown_color_.color();
    const auto opacity = static_cast<uint8_t>(opacity_.value());
    const auto width = static_cast<uint32_t>(shown_width_.value());
    is_touched_ = false;
    const config_batch_t batch(place_.settings);
    color_.set({color.red, color.green, color.blue, opacity});
    width_.set(width);
}

} // namespace app
