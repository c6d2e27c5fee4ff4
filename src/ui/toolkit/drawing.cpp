#include "ui/toolkit/drawing.h"

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <librsvg/rsvg.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "base/text/format.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

using surface_owner_t = std::unique_ptr<cairo_surface_t, decltype(&cairo_surface_destroy)>;
using canvas_owner_t = std::unique_ptr<cairo_t, decltype(&cairo_destroy)>;

surface_owner_t render(const drawing_t& drawing) {
    const int32_t side = scaled(drawing.size);
    const char_view_t svg = embedded_drawing(string_t(drawing.name) + ".svg");
    const string_t style = string_format(
        "svg { color: #%02x%02x%02x }", drawing.color.red, drawing.color.green, drawing.color.blue);
    const RsvgRectangle room = {0, 0, static_cast<double>(side), static_cast<double>(side)};
    surface_owner_t surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, side, side),
                            cairo_surface_destroy);
    const canvas_owner_t to(cairo_create(surface.get()), cairo_destroy);

    GError* error = nullptr;
    RsvgHandle* const handle =
        rsvg_handle_new_from_data(reinterpret_cast<const guint8*>(svg.data()), svg.size(), &error);
    cairo_push_group(to.get());
    const bool is_drawn =
        handle &&
        rsvg_handle_set_stylesheet(
            handle, reinterpret_cast<const guint8*>(style.c_str()), style.length(), &error) &&
        rsvg_handle_render_document(handle, to.get(), &room, &error);
    cairo_pop_group_to_source(to.get());
    cairo_paint_with_alpha(to.get(), drawing.color.alpha_f());
    if (handle)
        g_object_unref(handle);
    if (!is_drawn) {
        const string_t message = string_format("Drawing %s: %s", drawing.name, error->message);
        g_error_free(error);
        throw gdk_exception_t(log_source_t("drawing"), message);
    }
    return surface;
}

// The same few stand in many places, and are drawn again and again. So the X server keeps their pixels; it is
// slow at curves.
cairo_surface_t* kept_pixels(cairo_t* to, const drawing_t& drawing) {
    struct drawn_t {
        string_t name;
        int32_t side;
        color_t color;
        surface_owner_t pixels;
    };
    static std::vector<drawn_t>& drawn = *new std::vector<drawn_t>; // the display goes first
    constexpr size_t most = 200;
    const int32_t side = scaled(drawing.size);
    const auto found = std::ranges::find_if(drawn, [&](const drawn_t& known) {
        return known.side == side && known.color == drawing.color && known.name == drawing.name;
    });
    if (found != drawn.end())
        return found->pixels.get();
    const surface_owner_t rendered = render(drawing);
    surface_owner_t pixels(
        cairo_surface_create_similar(cairo_get_target(to), CAIRO_CONTENT_COLOR_ALPHA, side, side),
        cairo_surface_destroy);
    const canvas_owner_t copy(cairo_create(pixels.get()), cairo_destroy);
    cairo_set_source_surface(copy.get(), rendered.get(), 0, 0);
    cairo_paint(copy.get());
    if (drawn.size() == most)
        drawn.clear();
    return drawn.emplace_back(drawn_t{drawing.name, side, drawing.color, std::move(pixels)}).pixels.get();
}

} // namespace

void paint_drawing(cairo_t* to, const drawing_t& drawing, point_t corner) {
    cairo_set_source_surface(to, kept_pixels(to, drawing), corner.x, corner.y);
    cairo_paint(to);
}

picture_t to_picture(const drawing_t& drawing) {
    const int32_t side = scaled(drawing.size);
    const surface_owner_t surface = render(drawing);
    cairo_surface_flush(surface.get());

    // Cairo has words whose colours are multiplied by their alpha, pictures have bytes whose aren't.
    const auto* const words = reinterpret_cast<const uint32_t*>(cairo_image_surface_get_data(surface.get()));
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
