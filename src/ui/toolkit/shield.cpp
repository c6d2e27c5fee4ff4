#include "ui/toolkit/shield.h"

#include "ui/toolkit/asked_for.h"
#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/keys.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr uint32_t quiet_ms = 500; // nobody who writes pauses for so long between two keys
constexpr uint32_t busy_ms = 10;   // until the next look at what is still to be handled

} // namespace

shield_t::shield_t(child_t content) : container_t(gtk_event_box_new()) {
    gtk_event_box_set_visible_window(GTK_EVENT_BOX(gtk()), FALSE);
    gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(content)).widget);
    signals_t(this, gtk())
        .connect<&shield_t::on_input>("key-press-event")
        .connect<&shield_t::on_input>("key-release-event")
        .connect<&shield_t::on_input>("button-press-event")
        .connect<&shield_t::on_input>("button-release-event")
        .connect<&shield_t::on_input>("scroll-event");
}

void shield_t::raise(callable_t<void()> lowered) {
    lowered_ = std::move(lowered);
    is_up_ = true;
    gtk_event_box_set_above_child(GTK_EVENT_BOX(gtk()), TRUE);
    if (may_take_keyboard(*this))
        hold_focus(); // so the keys come here
    quiet_.start(quiet_ms);
}

bool shield_t::on_input(GdkEvent* /*event*/) {
    if (is_up_)
        quiet_.start(quiet_ms);
    return is_up_;
}

void shield_t::lower() {
    // On a busy machine, the keys of the last half second may still wait: in the X server, or here.
    gdk_display_sync(gtk_widget_get_display(gtk()));
    if (gdk_events_pending())
        return quiet_.start(busy_ms);
    quiet_.stop();
    is_up_ = false;
    const bool has_focus = gtk_widget_is_focus(gtk());
    gtk_event_box_set_above_child(GTK_EVENT_BOX(gtk()), FALSE);
    const callable_t<void()> lowered = std::exchange(lowered_, {});
    if (has_focus && lowered) // else the user has gone on elsewhere
        lowered();
}

bool is_asked_for() {
    if (asked_for_t::is_there)
        return true;
    const int type = current_event_type();
    return type == GDK_BUTTON_PRESS || type == GDK_BUTTON_RELEASE || type == GDK_2BUTTON_PRESS ||
           type == GDK_KEY_PRESS || type == GDK_KEY_RELEASE;
}

} // namespace app
