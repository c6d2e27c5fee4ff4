#include "ui/toolkit/keys.h"

#include <gdk/gdkkeysyms.h>
#include <gtk/gtk.h>

#include <algorithm>
#include <span>
#include <utility>

namespace app {

namespace {

// A key may come up over another program's window, which this one never learns.
constexpr uint32_t longest_repeat_ms = 2000;

struct {
    uint16_t code = 0; // of the key that is down, 0 for none
    uint32_t time = 0;
    bool is_repeated = false;
} last_press;

int on_key(GtkWidget* /*widget*/, GdkEventKey* event, void* /*data*/) {
    const bool is_press = event->type == GDK_KEY_PRESS;
    last_press.is_repeated = is_press && event->hardware_keycode == last_press.code &&
                             event->time - last_press.time < longest_repeat_ms;
    if (is_press) {
        last_press.code = event->hardware_keycode;
        last_press.time = event->time;
    } else if (event->hardware_keycode == last_press.code) {
        last_press.code = 0;
    }
    return FALSE; // the widgets get it as well
}

} // namespace

key_click_t::key_click_t() {
    static const uint32_t snooper = gtk_key_snooper_install(on_key, nullptr);
    static_cast<void>(snooper);
}

void key_click_t::press(const GdkEventKey* event) {
    if (!is_repeated(event))
        key_ = event->keyval;
}

void key_click_t::press_current() {
    GdkEvent* const event = gtk_get_current_event();
    if (event && event->type == GDK_KEY_PRESS)
        press(&event->key);
    if (event)
        gdk_event_free(event);
}

// Who types fast has the last letter, or Shift, still down when he presses Return: that goes up first.
bool key_click_t::release(const GdkEventKey* event) {
    return event->keyval == key_ && std::exchange(key_, 0);
}

int current_event_type() {
    GdkEvent* const event = gtk_get_current_event();
    if (!event)
        return GDK_NOTHING;
    const int type = event->type;
    gdk_event_free(event);
    return type;
}

bool is_key_handled() {
    return current_event_type() == GDK_KEY_PRESS;
}

bool is_repeated(const GdkEventKey* event) {
    return last_press.is_repeated && event->hardware_keycode == last_press.code;
}

bool is_return(uint32_t key) {
    return key == GDK_KEY_Return || key == GDK_KEY_KP_Enter;
}

bool is_control_with(const GdkEventKey* event, uint32_t letter) {
    constexpr uint32_t after_latin = 0x100;
    if (!(event->state & GDK_CONTROL_MASK))
        return false;
    if (event->keyval < after_latin)
        return gdk_keyval_to_lower(event->keyval) == letter;
    guint* letters = nullptr; // of that key in all layouts
    gint count = 0;
    gdk_keymap_get_entries_for_keycode(
        gdk_keymap_get_default(), event->hardware_keycode, nullptr, &letters, &count);
    const bool has_it = std::ranges::count(std::span(letters, static_cast<size_t>(count)), letter) > 0;
    g_free(letters);
    return has_it;
}

} // namespace app
