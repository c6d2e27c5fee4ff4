#pragma once

#include "base/names.h"
#include "display/cursor_shape.h"

using GdkWindow = struct _GdkDrawable;

// For the widgets of this folder only.
namespace app {

// What the pointer looks like over a window: an arrow without a shape, nothing for a shape without an image.
void set_window_pointer(GdkWindow* window, const cursor_shape_t* shape);

} // namespace app
