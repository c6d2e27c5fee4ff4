#include "ui/toolkit/label.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"

namespace app {

label_t::label_t(const string_t& text, const text_style_t& style)
    : widget_t(gtk_label_new(text.c_str())), style_(style) {
    GtkLabel* const label = GTK_LABEL(gtk());
    gtk_misc_set_alignment(GTK_MISC(label), style.wraps ? 0 : style.align, style.wraps ? 0 : 0.5F);
    if (style.is_cut)
        gtk_label_set_ellipsize(label, PANGO_ELLIPSIZE_END);
    set_font(gtk(), style.font);

    PangoAttrList* const look = pango_attr_list_new();
    const auto add = [look](PangoAttribute* attribute) { pango_attr_list_insert(look, attribute); };
    if (const GdkColor color = gdk_color(style.background); !style.background.is_transparent())
        add(pango_attr_background_new(color.red, color.green, color.blue));
    if (style.is_bold)
        add(pango_attr_weight_new(PANGO_WEIGHT_BOLD));
    if (style.is_underlined)
        add(pango_attr_underline_new(PANGO_UNDERLINE_SINGLE));
    gtk_label_set_attributes(label, look);
    pango_attr_list_unref(look);

    signals_t(this, label).connect<&label_t::on_expose>("expose-event");
    if (style.wraps || style.is_cut) {
        // A wrapped GtkLabel asks for the widest width that it ever had. This one takes what it gets.
        signals_t(this, label)
            .connect<&label_t::on_size_request>("size-request")
            .connect<&label_t::on_size_allocate>("size-allocate");
    }
}

void label_t::set_text(const string_t& text) {
    if (this->text() != text)
        gtk_label_set_text(GTK_LABEL(gtk()), text.c_str());
}

string_t label_t::text() const {
    return gtk_label_get_text(GTK_LABEL(gtk()));
}

void label_t::set_color(color_t color) {
    style_.color = color;
    redraw();
}

// GTK would draw a disabled text through a sieve.
bool label_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    GtkAllocation area;
    gtk_widget_get_allocation(gtk(), &area);
    point_t corner;
    gtk_label_get_layout_offsets(GTK_LABEL(gtk()), &corner.x, &corner.y);
    cairo_move_to(canvas, corner.x - area.x, corner.y - area.y);
    app::set_color(canvas, is_enabled() ? style_.color : disabled_grey);
    pango_cairo_show_layout(canvas, gtk_label_get_layout(GTK_LABEL(gtk())));
    return true;
}

// A short text needs all its width. A long one that can be wrapped or cut is content with a little, and takes
// what is there.
void label_t::on_size_request(GtkRequisition* needed) {
    constexpr int32_t narrowest = 150;
    PangoLayout* const layout = gtk_label_get_layout(GTK_LABEL(gtk()));
    pango_layout_set_wrap(layout, PANGO_WRAP_WORD_CHAR);
    pango_layout_set_alignment(layout,
                               style_.align == 0   ? PANGO_ALIGN_LEFT
                               : style_.align == 1 ? PANGO_ALIGN_RIGHT
                                                   : PANGO_ALIGN_CENTER);
    pango_layout_set_width(layout, -1);
    pango_layout_get_pixel_size(layout, &needed->width, &needed->height);
    needed->width = std::min(needed->width, narrowest);
    if (width_ <= 0)
        return;
    pango_layout_set_width(layout, width_ * PANGO_SCALE);
    pango_layout_get_pixel_size(layout, nullptr, &needed->height);
}

void label_t::on_size_allocate(GdkRectangle* place) {
    if (width_ == place->width)
        return;
    width_ = place->width;
    gtk_widget_queue_resize(gtk());
}

} // namespace app
