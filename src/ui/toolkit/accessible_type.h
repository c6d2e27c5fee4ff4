#pragma once

#include <gtk/gtk.h>

// For the widgets of this folder only.
namespace app {

// What tells screen readers of a widget: GTK's own class for that, with other functions and one interface
// more.
inline GType make_accessible_type(GType parent, const char* name, GClassInitFunc fill_class, GType interface,
                                  GInterfaceInitFunc fill_interface) {
    GTypeQuery about;
    g_type_query(parent, &about);
    const GType made = g_type_register_static_simple(
        parent, name, about.class_size, fill_class, about.instance_size, nullptr, static_cast<GTypeFlags>(0));
    const GInterfaceInfo functions = {fill_interface, nullptr, nullptr};
    g_type_add_interface_static(made, interface, &functions);
    return made;
}

} // namespace app
