#include "ui/session/keyboard_grab.h"

#include <gtk/gtk.h>

#include <utility>

namespace app {

void keyboard_grab_t::on_key(uint16_t keycode, bool is_down, bool is_wanted) {
    if (!is_down) {
        down_.erase(keycode);
        if (down_.empty())
            release();
        return;
    }
    down_.insert(keycode);
    if (is_held_ || !is_wanted)
        return;
    GdkWindow* const window = gtk_widget_get_window(gtk_widget_get_toplevel(view_.gtk()));
    is_held_ = gdk_keyboard_grab(window, TRUE, gtk_get_current_event_time()) == GDK_GRAB_SUCCESS;
}

void keyboard_grab_t::release() {
    down_.clear();
    if (std::exchange(is_held_, false))
        gdk_keyboard_ungrab(GDK_CURRENT_TIME);
}

} // namespace app
