#pragma once

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/system/geometry.h"
#include "display/cursor_shape.h"

namespace app {

class painter_t;

// Where a view port draws: an area of a window. It lives on the thread of the windows, and so does GL.
class render_surface_t {
public:
    virtual ~render_surface_t() = default;

    virtual extent_t size() const = 0;
    // Has `draw` called whenever the area needs its picture, and `presented` when that can be seen.
    virtual void on_draw(callable_t<void(painter_t& painter)> draw, callable_t<void()> presented) = 0;
    // Asks for that: soon, once for all who ask until then, and not while nobody can see the area.
    virtual void request_draw() = 0;
    // What the user's own pointer looks like over the area; without a shape, an arrow.
    virtual void set_pointer(const ref_ptr<cursor_shape_t>& shape) = 0;
};

} // namespace app
