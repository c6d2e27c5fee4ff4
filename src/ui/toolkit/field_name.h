#pragma once

#include "ui/toolkit/widget.h"

namespace app {

// What screen readers call a field that no label stands beside; see label_t::describe() for all others.
void name_field(const widget_t& field, const string_t& name);

// For the widgets of this folder: all that is written there, but on its buttons. It is added to a
// std::string, as GTK calls this for each child.
void add_texts(GtkWidget* widget, void* to);

} // namespace app
