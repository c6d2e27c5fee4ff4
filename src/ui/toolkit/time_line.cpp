/*
 * Draws progress as a thin bar and turns clicks and arrow keys into a wanted place from 0 to 1.
 * That place just goes to the callback; the bar itself changes when its owner calls set().
 */
#include "ui/toolkit/time_line.h"

#include <gdk/gdkkeysyms.h>

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

constexpr int32_t line_height = 3, height = 12; // the whole of it takes clicks
constexpr color_t played_color = rgb(0xE0, 0x10, 0x10), aim_color = rgb(0xE0, 0xA2, 0xA2);

} // namespace

time_line_t::time_line_t(callable_t<void(double)> chosen)
    : control_t(keys_t::none, buttons_t::any), chosen_(std::move(chosen)) {
    set_size({-1, height});
    show_hand();
    gtk_widget_set_can_focus(gtk(), TRUE);
    signals_t(this, gtk()).connect<&time_line_t::on_arrow>("key-press-event");
}

bool time_line_t::on_arrow(GdkEventKey* event) {
    constexpr double step = 0.02;
    const bool is_back = event->keyval == GDK_KEY_Left || event->keyval == GDK_KEY_Down;
    if (!is_back && event->keyval != GDK_KEY_Right && event->keyval != GDK_KEY_Up)
        return false;
    // Steps start from the aim if there is one: with 0.3 played and an aim of 0.5, Right asks for
    // 0.52. So quick presses add up once the owner has set each as the aim.
    const double from = aim_ > 0 ? aim_ : played_;
    chosen_(std::clamp(from + (is_back ? -step : step), 0.0, 1.0));
    return true;
}

void time_line_t::set(double played, double aim) {
    if (std::exchange(played_, played) != played || std::exchange(aim_, aim) != aim)
        redraw();
}

void time_line_t::click() {
    const rect_t line = place();
    int x = 0;
    gtk_widget_get_pointer(gtk(), &x, nullptr);
    // A width of 0 would divide by zero, and the pointer may already be outside the control.
    chosen_(std::clamp(static_cast<double>(x) / std::max(line.width(), 1), 0.0, 1.0));
}

void time_line_t::draw(cairo_t* to, extent_t size) {
    const int32_t top = (size.height - scaled(line_height)) / 2;
    const auto draw_to = [&](double end, color_t color) {
        fill(to, {0, top, static_cast<int32_t>(size.width * end), top + scaled(line_height)}, color);
    };
    if (is_focused())
        frame(to, rect_t(size), strong_blue);
    // The aim comes first, because both bars start at 0 and the played part has to cover it.
    if (aim_ > played_)
        draw_to(aim_, aim_color);
    draw_to(played_, played_color);
}

} // namespace app
