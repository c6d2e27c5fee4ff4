#include "ui/toolkit/pointer.h"

#include <gtk/gtk.h>

#include <algorithm>
#include <vector>

#include "desktop/picture.h"

namespace app {

namespace {

// GDK wants colours that aren't multiplied by alpha.
picture_t to_picture(const surface_t& image) {
    std::vector<uint8_t> rgba;
    rgba.reserve(static_cast<size_t>(image.width()) * image.height() * 4);
    for (int32_t y = 0; y < image.height(); ++y) {
        for (int32_t x = 0; x < image.width(); ++x) {
            const uint8_t* const pixel = image.pixel(x, y); // blue, green, red, alpha
            const int alpha = pixel[3];
            for (const int color : {pixel[2], pixel[1], pixel[0]})
                rgba.push_back(alpha ? static_cast<uint8_t>(std::min(255, (color * 255 + alpha / 2) / alpha))
                                     : 0);
            rgba.push_back(pixel[3]);
        }
    }
    return picture_t(image.size(), rgba.data(), image.width() * 4);
}

GdkCursor* make_pointer(GdkDisplay* display, const cursor_shape_t* shape) {
    if (!shape)
        return gdk_cursor_new_for_display(display, GDK_ARROW);
    if (!shape->image.has_pixels())
        return gdk_cursor_new_for_display(display, GDK_BLANK_CURSOR);
    const extent_t size = shape->image.size(); // GDK refuses a hot spot that lies outside
    return gdk_cursor_new_from_pixbuf(display,
                                      to_picture(shape->image).pixbuf(),
                                      std::clamp(shape->hotspot.x, 0, size.width - 1),
                                      std::clamp(shape->hotspot.y, 0, size.height - 1));
}

} // namespace

void set_window_pointer(GdkWindow* window, const cursor_shape_t* shape) {
    GdkCursor* const pointer = make_pointer(gdk_window_get_display(window), shape);
    gdk_window_set_cursor(window, pointer);
    gdk_cursor_unref(pointer);
}

} // namespace app
