#include "ui/toolkit/composed.h"

#include <gtk/gtk.h>

namespace app {

namespace {

constexpr const char* key = "composed";

} // namespace

void set_composed(GtkWidget* field, composed_t* by) {
    g_object_set_data(G_OBJECT(field), key, by);
}

void finish_composed(GtkWidget* beside) {
    GtkWidget* const window = gtk_widget_get_toplevel(beside);
    GtkWidget* const focus = GTK_IS_WINDOW(window) ? gtk_window_get_focus(GTK_WINDOW(window)) : nullptr;
    if (void* const field = focus ? g_object_get_data(G_OBJECT(focus), key) : nullptr)
        static_cast<composed_t*>(field)->finish_input();
}

} // namespace app
