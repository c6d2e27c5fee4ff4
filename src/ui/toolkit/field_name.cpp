#include "ui/toolkit/field_name.h"

#include <gtk/gtk.h>

#include <string>

namespace app {

void name_field(const widget_t& field, const string_t& name) {
    atk_object_set_name(gtk_widget_get_accessible(field.field()), name.c_str());
}

void add_texts(GtkWidget* widget, void* to) {
    auto& texts = *static_cast<std::string*>(to);
    const bool is_control = g_object_get_data(G_OBJECT(widget), "control"); // as the cross of a tab
    if (!gtk_widget_get_visible(widget) || is_control)
        return;
    if (GTK_IS_LABEL(widget)) {
        const char* const text = gtk_label_get_text(GTK_LABEL(widget));
        texts += (texts.empty() || !*text ? "" : " ") + std::string(text);
    } else if (GTK_IS_CONTAINER(widget)) {
        gtk_container_foreach(GTK_CONTAINER(widget), add_texts, to);
    }
}

} // namespace app
