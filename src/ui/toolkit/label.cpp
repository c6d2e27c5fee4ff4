#include "ui/toolkit/label.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/valid_text.h"

namespace app {

namespace {

// GTK makes a new layout whenever the label moves to another place, and knows nothing of the width. -1 is all
// that the text needs.
PangoLayout* shaped_layout(GtkWidget* label, float align, int32_t width) {
    PangoLayout* const layout = gtk_label_get_layout(GTK_LABEL(label));
    pango_layout_set_wrap(layout, PANGO_WRAP_WORD_CHAR);
    pango_layout_set_alignment(layout,
                               align == 0   ? PANGO_ALIGN_LEFT
                               : align == 1 ? PANGO_ALIGN_RIGHT
                                            : PANGO_ALIGN_CENTER);
    pango_layout_set_width(layout, width > 0 ? width * PANGO_SCALE : -1);
    return layout;
}

} // namespace

label_t::label_t(const string_t& text, const text_style_t& style)
    : widget_t(gtk_label_new(valid_text(text).c_str())), style_(style) {
    GtkLabel* const label = GTK_LABEL(gtk());
    gtk_misc_set_alignment(GTK_MISC(label), style.wraps ? 0 : style.align, style.wraps ? 0 : 0.5F);
    if (style.is_cut) {
        gtk_label_set_ellipsize(label, PANGO_ELLIPSIZE_END);
        gtk_label_set_single_line_mode(label, TRUE); // whatever another computer has put into it
    }
    set_font(gtk(), style.font);

    PangoAttrList* const look = pango_attr_list_new();
    const auto add = [look](PangoAttribute* attribute) { pango_attr_list_insert(look, attribute); };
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
    const string_t valid = valid_text(text);
    if (this->text() != valid)
        gtk_label_set_text(GTK_LABEL(gtk()), valid.c_str());
}

string_t label_t::text() const {
    return gtk_label_get_text(GTK_LABEL(gtk()));
}

void label_t::set_color(color_t color) {
    style_.color = color;
    redraw();
}

void label_t::describe(const widget_t& field) {
    gtk_label_set_mnemonic_widget(GTK_LABEL(gtk()), field.field());
}

// GTK would draw a disabled text through a sieve.
bool label_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    GtkAllocation area;
    gtk_widget_get_allocation(gtk(), &area);
    point_t corner;
    gtk_label_get_layout_offsets(GTK_LABEL(gtk()), &corner.x, &corner.y);
    if (style_.wraps || width_ > 0)
        corner.x = area.x; // GTK takes away what Pango adds to centre the lines
    cairo_move_to(canvas, corner.x - area.x, corner.y - area.y);
    app::set_color(canvas, is_enabled() ? style_.color : disabled_grey);
    PangoLayout* const layout =
        width_ > 0 ? shaped_layout(gtk(), style_.align, width_) : gtk_label_get_layout(GTK_LABEL(gtk()));
    pango_cairo_show_layout(canvas, layout);
    return true;
}

// A short text needs all its width. A long one that can be wrapped or cut is content with a little, and takes
// what is there.
void label_t::on_size_request(GtkRequisition* needed) {
    const int32_t narrowest = least_size().width > 0 ? least_size().width : scaled(150);
    pango_layout_get_pixel_size(shaped_layout(gtk(), style_.align, -1), &needed->width, &needed->height);
    needed->width = std::min(needed->width, narrowest);
    if (width_ <= 0)
        return;
    pango_layout_get_pixel_size(shaped_layout(gtk(), style_.align, width_), nullptr, &needed->height);
}

void label_t::on_size_allocate(GdkRectangle* place) {
    if (width_ == place->width)
        return;
    width_ = place->width;
    gtk_widget_queue_resize(gtk());
}

} // namespace app
