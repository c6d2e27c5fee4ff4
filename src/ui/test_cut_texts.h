#pragma once

#include <gtk/gtk.h>

#include <set>
#include <string>

#include "ui/test_windows.h"
#include "ui/toolkit/control.h"

// For tests only.
namespace app {

inline std::set<std::string> own_texts; // which no window may end with "..."

inline bool is_in_tab(GtkWidget* text) { // where many share a strip
    for (GtkWidget* box = text; box; box = gtk_widget_get_parent(box)) {
        const auto* const control = static_cast<control_t*>(g_object_get_data(G_OBJECT(box), "control"));
        if (control && control->role() == spoken_role_t::tab)
            return true;
    }
    return false;
}

// Whether a text has the room that it needs, in each box around it, up to what scrolls or to the screen.
inline bool is_whole(GtkWidget* text) {
    GtkAllocation own;
    gtk_widget_get_allocation(text, &own);
    if (GTK_IS_LABEL(text)) {
        extent_t needed;
        pango_layout_get_pixel_size(gtk_label_get_layout(GTK_LABEL(text)), &needed.width, &needed.height);
        if (needed.width > own.width || needed.height > own.height)
            return false;
        if (pango_layout_is_ellipsized(gtk_label_get_layout(GTK_LABEL(text))) &&
            own_texts.contains(gtk_label_get_text(GTK_LABEL(text))) && !is_in_tab(text))
            return false;
    }
    for (GtkWidget* box = gtk_widget_get_parent(text); box; box = gtk_widget_get_parent(box)) {
        GtkAllocation room;
        gtk_widget_get_allocation(box, &room);
        point_t at;
        gtk_widget_translate_coordinates(text, box, 0, 0, &at.x, &at.y);
        if (GTK_IS_MENU(box)) // which scrolls, too
            return at.x >= 0 && at.x + own.width <= room.width;
        if (GTK_IS_VIEWPORT(box)) { // which scrolls upwards and downwards, and perhaps sideways
            GtkPolicyType sideways = GTK_POLICY_NEVER;
            if (GtkWidget* const area = gtk_widget_get_parent(box); GTK_IS_SCROLLED_WINDOW(area))
                gtk_scrolled_window_get_policy(GTK_SCROLLED_WINDOW(area), &sideways, nullptr);
            return sideways != GTK_POLICY_NEVER || (at.x >= 0 && at.x + own.width <= room.width);
        }
        if (at.x < 0 || at.y < 0 || at.x + own.width > room.width || at.y + own.height > room.height)
            return false;
    }
    point_t corner;
    gdk_window_get_origin(gtk_widget_get_window(text), &corner.x, &corner.y);
    if (!gtk_widget_get_has_window(text))
        corner += {own.x, own.y};
    GdkScreen* const screen = gtk_widget_get_screen(text);
    return corner.x >= 0 && corner.y >= 0 && corner.x + own.width <= gdk_screen_get_width(screen) &&
           corner.y + own.height <= gdk_screen_get_height(screen);
}

inline void find_cut(GtkWidget* widget, gpointer found) {
    if (!gtk_widget_get_mapped(widget))
        return;
    const bool is_control = GTK_IS_ENTRY(widget) || g_object_get_data(G_OBJECT(widget), "control");
    const char* const text = GTK_IS_LABEL(widget)   ? gtk_label_get_text(GTK_LABEL(widget))
                             : GTK_IS_ENTRY(widget) ? gtk_entry_get_text(GTK_ENTRY(widget))
                                                    : "";
    if ((*text || is_control) && !is_whole(widget)) {
        gchar* const tooltip = gtk_widget_get_tooltip_text(widget);
        *static_cast<std::string*>(found) += std::string("\n  ") + text + (tooltip ? tooltip : "");
        g_free(tooltip);
    }
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(GTK_CONTAINER(widget), find_cut, found);
}

// Those of all windows, one a line, and what can be clicked.
inline std::string cut_texts() {
    std::string found;
    test_windows().thread.send([&] {
        GList* const windows = gtk_window_list_toplevels();
        for (GList* window = windows; window; window = window->next)
            find_cut(GTK_WIDGET(window->data), &found);
        g_list_free(windows);
    });
    return found;
}

} // namespace app
