#include "ui/toolkit/popup.h"

#include <gdk/gdkkeysyms.h>
#include <gdk/gdkx.h>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

popup_t::popup_t() : window_t({.icon = {}, .has_border = false}) {
    GtkWindow* const window = GTK_WINDOW(gtk());
    gtk_window_set_skip_taskbar_hint(window, TRUE);
    gtk_window_set_skip_pager_hint(window, TRUE);
    gtk_window_set_type_hint(window, GDK_WINDOW_TYPE_HINT_POPUP_MENU);
    gtk_container_set_border_width(GTK_CONTAINER(window), scaled(5));
    on_focus({this, &popup_t::on_focus_change});
    // After what stands in it: an input method takes back a word by the same key.
    signals_t(this, gtk()).connect<&popup_t::on_key_press>("key-press-event", true);
}

bool popup_t::on_key_press(GdkEventKey* event) {
    if (event->keyval == GDK_KEY_Escape)
        hide();
    return event->keyval == GDK_KEY_Escape;
}

void popup_t::show_under(const widget_t& anchor, extent_t room) {
    // The window manager gives the focus to what belongs to the window that has it.
    GList* const windows = gtk_window_list_toplevels();
    for (GList* at = windows; at; at = at->next) {
        if (GTK_IS_WINDOW(at->data) && at->data != gtk() && gtk_window_is_active(GTK_WINDOW(at->data)))
            gtk_window_set_transient_for(GTK_WINDOW(gtk()), GTK_WINDOW(at->data));
    }
    g_list_free(windows);

    place_beside(anchor.place(), popup_side_t::below, room);
    set_visible(true);
    show(); // once more: some window managers give this kind the keyboard only when they are asked for it
    set_above(true);
}

void popup_t::on_focus_change(bool has_it) {
    // Some window managers take the focus away once, as soon as they have given it.
    constexpr int64_t settling_us = 100000;
    if (has_it) {
        shown_at_us_ = g_get_monotonic_time();
    } else if (g_get_monotonic_time() - shown_at_us_ > settling_us) {
        left_at_ = gdk_x11_get_server_time(gtk_widget_get_window(gtk()));
        hide();
    }
}

bool popup_t::is_closed_by(const control_t& button) const {
    // The X server's time begins anew after 49 days: what is further apart is in another order.
    constexpr uint32_t longest_click_ms = 3'600'000;
    const auto pressed_at = button.pressed_at();
    return pressed_at && left_at_ && *left_at_ - *pressed_at < longest_click_ms;
}

color_swatch_t::color_swatch_t(color_t color, callable_t<void()> clicked)
    : control_t(keys_t::space_and_return, buttons_t::any), color_(color) {
    set_size({24, 24});
    on_click(std::move(clicked));
}

void color_swatch_t::set_color(color_t color) {
    color_ = color;
    redraw();
}

void color_swatch_t::draw(cairo_t* to, extent_t size) {
    fill(to, rect_t(size), color_);
    frame(to, rect_t(size), black);
    rect_t inner(size);
    inner.inflate(-scaled(1));
    if (is_focused())
        frame(to, inner, white, 2);
}

color_choice_t::color_choice_t(color_t color, callable_t<void(color_t)> chosen)
    : color_swatch_t(color), chosen_(std::move(chosen)) {
    constexpr color_t colors[] = {
        black,
        color_t::grey(128, 255),
        color_t::grey(192, 255),
        white,
        alert_red,
        rgb(252, 125, 54),
        rgb(43, 189, 60),
        rgb(57, 127, 216),
        rgb(255, 0, 0),
        rgb(0, 0, 255),
        rgb(0, 129, 0),
        rgb(0, 129, 129),
        rgb(255, 0, 255),
        rgb(0, 255, 255),
        rgb(0, 255, 0),
        rgb(255, 255, 0),
    };
    auto all = grid({.columns = 4});
    for (const color_t offered : colors)
        all->add(std::make_unique<color_swatch_t>(offered, [this, offered] { choose(offered); }));
    colors_.set_content(std::move(all));
}

void color_choice_t::click() {
    colors_.show_under(*this);
}

void color_choice_t::choose(color_t color) {
    colors_.hide();
    set_color(color);
    call_handler(chosen_, color);
}

} // namespace app
