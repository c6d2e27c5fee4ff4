/*
 * Moves a window by a strip that also holds its two buttons. A press stores the pointer's distance
 * from the window's corner, motion puts the window where that distance is the same again, and a
 * release ends it.
 */
#include "ui/toolkit/title_strip.h"

#include "ui/toolkit/gtk_signals.h"

namespace app {

title_strip_t::title_strip_t(window_t& window, callable_t<void()> minimize, callable_t<void()> close)
    : container_t(gtk_event_box_new()), window_(window) {
    constexpr color_t blue = rgb(130, 168, 214);
    static constexpr color_t dark_blue = rgb(78, 118, 168);
    const auto strip_button = [](const char* drawing, callable_t<void()> clicked) {
        return std::make_unique<icon_button_t>(icon_button_style_t{.drawing = {drawing, 16, white},
                                                                   .hovered = white,
                                                                   .pressed = white,
                                                                   .hovered_background = rgb(113, 154, 203),
                                                                   .pressed_background = dark_blue,
                                                                   .border = 4},
                                               std::move(clicked));
    };
    gtk_container_add(GTK_CONTAINER(gtk()),
                      take(row({.spacing = 2, .border = 3, .panel = {.background = blue, .frame = dark_blue}},
                               filler(),
                               strip_button("minus", std::move(minimize)),
                               strip_button("cross", std::move(close))))
                          .widget);
    // Asks for motion while the first button is held; without it GDK needn't report the drag.
    gtk_widget_add_events(gtk(), GDK_BUTTON1_MOTION_MASK);
    signals_t(this, gtk())
        .connect<&title_strip_t::on_press>("button-press-event")
        .connect<&title_strip_t::on_release>("button-release-event")
        .connect<&title_strip_t::on_motion>("motion-notify-event");
}

bool title_strip_t::on_press(GdkEventButton* event) {
    if (event->type != GDK_BUTTON_PRESS || event->button != 1) // a double click on a button comes here, too
        return false;
    // In coordinates of the screen, since those of the strip would move along with the window.
    // With the pointer at (500, 310) and the window at (400, 300), the grip is (100, 10); at (520,
    // 330) the window then goes to (420, 320).
    grip_ = point_t{static_cast<int>(event->x_root), static_cast<int>(event->y_root)} -
            window_.place().top_left();
    return true;
}

bool title_strip_t::on_release(GdkEventButton* /*event*/) {
    grip_.reset();
    // The release is only watched here, and goes on to other handlers.
    return false;
}

// Also while one of its buttons is pressed, which no hand does without moving a little.
bool title_strip_t::on_motion(GdkEventMotion* event) {
    // Without a grip the window stays where it is, as after a press of another button.
    if (grip_)
        window_.move(point_t{static_cast<int>(event->x_root), static_cast<int>(event->y_root)} - *grip_);
    return true;
}

} // namespace app
