#include "ui/toolkit/font_reader.h"

#include <pango/pangocairo.h>

namespace app {

void font_reader_t::read() {
    cairo_surface_t* const nowhere = cairo_image_surface_create(CAIRO_FORMAT_A8, 1, 1);
    cairo_t* const to = cairo_create(nowhere);
    PangoLayout* const layout = pango_cairo_create_layout(to);
    pango_layout_set_text(layout, pango_language_get_sample_string(pango_language_get_default()), -1);
    for (const char* const name : {"DejaVu Sans 10", "DejaVu Sans Bold 12", "DejaVu Sans Light 10"}) {
        PangoFontDescription* const font = pango_font_description_from_string(name);
        pango_layout_set_font_description(layout, font);
        pango_font_description_free(font);
        pango_layout_get_pixel_size(layout, nullptr, nullptr);
    }
    g_object_unref(layout);
    cairo_destroy(to);
    cairo_surface_destroy(nowhere);
}

} // namespace app
