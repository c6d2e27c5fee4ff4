#pragma once

#include "base/system/color.h"
#include "base/system/geometry.h"
#include "desktop/picture.h"
#include "ui/toolkit/colors.h"
#include "ui/toolkit/gtk_types.h"

namespace app {

// One of the drawings in src/ui/drawings, by its name without ".svg". It is drawn when it is needed, as sharp
// as the place allows and in the colour that the place asks for, so that "pressed" and "disabled" are
// colours.
//
// How to make one: an SVG with viewBox="0 0 24 24" and neither width nor height. What is to take the colour
// says fill="currentColor" or stroke="currentColor"; other colours stay as they are. Lines are 2 wide, with
// round ends, and stay 2 away from the edge. No text, no filters, no links to other files. Look at it in the
// widget gallery.
struct drawing_t {
    const char* name = nullptr; // none
    int32_t size = 16;          // of a square that it fits into, at 96 dpi
    color_t color = dark_grey;  // its alpha makes the whole drawing translucent

    explicit operator bool() const { return name != nullptr; }
};

// Each raises file_not_found_exception_t where no drawing has the name.
void paint_drawing(cairo_t* to, const drawing_t& drawing, point_t corner);
picture_t
to_picture(const drawing_t& drawing); // for the few that take nothing else: menus, lists, window icons
char_view_t embedded_drawing(char_view_t file);

} // namespace app
