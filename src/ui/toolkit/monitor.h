#pragma once

#include "base/names.h"
#include "base/system/geometry.h"
#include "ui/toolkit/gtk_types.h"

namespace app {

// That of a place on the widget's screen, for what has to fit there. In pixels.
rect_t monitor_at(GtkWidget* widget, point_t place);

// Where a popup or menu of that size stands: at this side of what it belongs to, else at the opposite one,
// else over it, and always within the monitor.
enum class popup_side_t { below, right };
point_t popup_place(const rect_t& monitor, const rect_t& anchor, extent_t size,
                    popup_side_t side = popup_side_t::below);

} // namespace app
