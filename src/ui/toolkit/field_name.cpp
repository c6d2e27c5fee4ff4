#include "ui/toolkit/field_name.h"

#include <gtk/gtk.h>

namespace app {

void name_field(const widget_t& field, const string_t& name) {
    atk_object_set_name(gtk_widget_get_accessible(field.field()), name.c_str());
}

} // namespace app
