#pragma once

#include "base/names.h"
#include "base/system/geometry.h"
#include "ui/toolkit/gtk_types.h"

namespace app {

// That of a place on the widget's screen, for what has to fit there. In pixels.
rect_t monitor_at(GtkWidget* widget, point_t place);

} // namespace app
