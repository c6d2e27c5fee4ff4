#pragma once

#include "base/names.h"
#include "base/system/geometry.h"

// For the widgets of this folder only.
namespace app {

// Beside widget_t: a list, which may be much higher than the screen. A menu that a key asks for opens at the
// entry with the cursor.
class has_cursor_t {
public:
    virtual rect_t cursor_place() const = 0; // on the screen

protected:
    ~has_cursor_t() = default;
};

} // namespace app
