#pragma once

#include <gtk/gtk.h>

#include "ui/test_windows.h"

// For tests only.
namespace app {

// Two clicks in one place are a double click if they come within so many milliseconds.
inline void set_double_click_time(int ms) {
    test_windows().thread.send(
        [ms] { g_object_set(gtk_settings_get_default(), "gtk-double-click-time", ms, nullptr); });
}

inline void double_click(test_desktop_t& desktop, point_t at) { // also on a busy machine
    set_double_click_time(60000);
    desktop.click(at);
    desktop.click(at);
    set_double_click_time(250); // as GTK has it
}

} // namespace app
