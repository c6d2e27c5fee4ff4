#pragma once

#include "ui/toolkit/widget.h"

namespace app {

// Whether the user is writing in the widget's window at this moment, and not only able to.
bool is_writing(const widget_t& widget);

} // namespace app
