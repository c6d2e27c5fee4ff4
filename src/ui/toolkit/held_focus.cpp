#include "ui/toolkit/held_focus.h"

#include <gtk/gtk.h>

#include <string>

#include "ui/toolkit/field_name.h"

namespace app {

namespace {

gboolean on_focus(GtkWidget* held, GdkEventFocus* /*event*/, gpointer /*data*/) {
    std::string texts;
    add_texts(held, &texts);
    atk_object_set_name(gtk_widget_get_accessible(held), texts.c_str());
    return FALSE;
}

// What stands in a window of its own stays mapped when something around that is hidden.
bool is_seen(GtkWidget* widget) {
    return gtk_widget_get_mapped(widget) && gdk_window_is_viewable(gtk_widget_get_window(widget));
}

// To the nearest of the widgets around it that is still there.
gboolean on_focus_gone(gpointer around) {
    const GList* place = static_cast<const GList*>(around);
    while (place && !is_seen(GTK_WIDGET(place->data)))
        place = place->next;
    GtkWidget* const window = place ? gtk_widget_get_toplevel(GTK_WIDGET(place->data)) : nullptr;
    if (window && place->data != window && !gtk_window_get_focus(GTK_WINDOW(window)))
        hold_focus(GTK_WIDGET(place->data));
    return G_SOURCE_REMOVE;
}

} // namespace

void hold_focus(GtkWidget* widget) {
    const auto handler = G_CALLBACK(on_focus);
    if (!g_signal_handler_find(
            widget, G_SIGNAL_MATCH_FUNC, 0, 0, nullptr, reinterpret_cast<gpointer>(handler), nullptr))
        g_signal_connect(widget, "focus-in-event", handler, nullptr);
    const gboolean is_used = gtk_widget_get_can_focus(widget);
    gtk_widget_set_can_focus(widget, TRUE);
    gtk_widget_grab_focus(widget);
    gtk_widget_set_can_focus(widget, is_used);
}

void keep_focus_near(GtkWidget* window) {
    const auto on_set_focus = +[](GtkWindow* self, GtkWidget* next, gpointer /*data*/) {
        GtkWidget* each = next ? nullptr : gtk_window_get_focus(self);
        GList* around = nullptr;
        while (each && (each = gtk_widget_get_parent(each)))
            around = g_list_append(around, g_object_ref(each));
        const GDestroyNotify forget = [](gpointer list) {
            g_list_free_full(static_cast<GList*>(list), g_object_unref);
        };
        if (around) // once it is known what comes in its place
            g_idle_add_full(G_PRIORITY_LOW, on_focus_gone, around, forget);
    };
    g_signal_connect(window, "set-focus", G_CALLBACK(on_set_focus), nullptr);
}

} // namespace app
