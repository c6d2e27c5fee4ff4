#include "ui/toolkit/drawing.h"

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <librsvg/rsvg.h>

#include <memory>
#include <vector>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "base/text/format.h"
#include "ui/toolkit/scale.h"

namespace app {

void paint_drawing(cairo_t* to, const drawing_t& drawing, point_t corner) {
    const char_view_t svg = embedded_drawing(string_t(drawing.name) + ".svg");
    const string_t style = string_format(
        "svg { color: #%02x%02x%02x }", drawing.color.red, drawing.color.green, drawing.color.blue);
    const RsvgRectangle room = {static_cast<double>(corner.x),
                                static_cast<double>(corner.y),
                                static_cast<double>(scaled(drawing.size)),
                                static_cast<double>(scaled(drawing.size))};

    GError* error = nullptr;
    RsvgHandle* const handle =
        rsvg_handle_new_from_data(reinterpret_cast<const guint8*>(svg.data()), svg.size(), &error);
    cairo_push_group(to);
    const bool is_drawn =
        handle &&
        rsvg_handle_set_stylesheet(
            handle, reinterpret_cast<const guint8*>(style.c_str()), style.length(), &error) &&
        rsvg_handle_render_document(handle, to, &room, &error);
    cairo_pop_group_to_source(to);
    cairo_paint_with_alpha(to, drawing.color.alpha_f());
    if (handle)
        g_object_unref(handle);
    if (!is_drawn) {
        const string_t message = string_format("Drawing %s: %s", drawing.name, error->message);
        g_error_free(error);
        throw gdk_exception_t(log_source_t("drawing"), message);
    }
}

picture_t to_picture(const drawing_t& drawing) {
    const int32_t side = scaled(drawing.size);
    cairo_surface_t* const surface = cairo_image_surface_create(CAIRO_FORMAT_ARGB32, side, side);
    const std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)> owner(surface,
                                                                                   cairo_surface_destroy);
    const std::unique_ptr<cairo_t, decltype(&cairo_destroy)> to(cairo_create(surface), cairo_destroy);
    paint_drawing(to.get(), drawing, {});
    cairo_surface_flush(surface);

    // Cairo has words whose colours are multiplied by their alpha, pictures have bytes whose aren't.
    const auto* const words = reinterpret_cast<const uint32_t*>(cairo_image_surface_get_data(surface));
    std::vector<uint8_t> rgba;
    for (int32_t i = 0; i < side * side; ++i) {
        const uint32_t alpha = words[i] >> 24;
        for (const int shift : {16, 8, 0})
            rgba.push_back(alpha ? (words[i] >> shift & 0xFF) * 255 / alpha : 0);
        rgba.push_back(alpha);
    }
    return {{side, side}, rgba.data(), side * 4};
}

} // namespace app
