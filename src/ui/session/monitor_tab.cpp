#include "ui/session/monitor_tab.h"

#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr color_t resting = rgb(136, 136, 136);
constexpr color_t hovered = rgb(102, 102, 102);
constexpr color_t selected_background = rgb(210, 210, 210);
constexpr color_t active_blue = rgb(0, 0, 255);

} // namespace

monitor_tab_t::monitor_tab_t(uint32_t index, callable_t<void()> clicked)
    : toggle_t(keys_t::space_and_return, buttons_t::left, false),
      label_(string_format("%u", index + 1), {.font = "DejaVu Sans Bold 10", .color = resting}) {
    set_content(centered(label_));
    set_size({30, 28});
    set_tooltip(string_format(runtime_format(tr("kl.main_bar.monitor_tab")), index + 1));
    on_click(std::move(clicked));
}

void monitor_tab_t::set_active(bool on) {
    is_active_ = on;
    redraw();
}

void monitor_tab_t::on_look_changed() {
    label_.set_color(is_filled() ? page_grey : is_hovered() ? hovered : resting);
}

void monitor_tab_t::draw(cairo_t* to, extent_t size) {
    if (is_on() || is_pressed())
        fill(to, rect_t(size), selected_background);
    const rect_t screen({scaled(4), scaled(3)}, {size.width - scaled(8), size.height - scaled(9)});
    if (is_filled())
        fill(to, screen, hovered);
    else
        frame(to, screen, is_on() || is_hovered() ? hovered : resting);
    if (is_focused())
        app::frame(to, rect_t(size), strong_blue);
    if (is_active_)
        fill(to,
             rect_t({size.width / 2 - scaled(1), size.height - scaled(4)}, {scaled(3), scaled(3)}),
             active_blue);
}

} // namespace app
