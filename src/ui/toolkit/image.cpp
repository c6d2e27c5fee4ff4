#include "ui/toolkit/image.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

image_t::image_t(const drawing_t& drawing) : widget_t(gtk_image_new()) {
    signals_t(this, gtk()).connect<&image_t::on_expose>("expose-event");
    set(drawing);
}

image_t::image_t(const picture_t& picture) : image_t() {
    set(picture);
}

void image_t::set(const drawing_t& drawing) {
    drawing_ = drawing;
    gtk_image_clear(GTK_IMAGE(gtk()));
    const int32_t size = drawing ? drawing.size : -1;
    set_size({size, size});
    redraw();
}

void image_t::set(const picture_t& picture) {
    set(drawing_t());
    const picture_t shown =
        picture.is_set() && ui_scale() != 1 ? picture.scaled(app::scaled(picture.size())) : picture;
    gtk_image_set_from_pixbuf(GTK_IMAGE(gtk()), shown.pixbuf());
}

void image_t::set(const picture_t& picture, const drawing_t& otherwise) {
    picture.is_set() ? set(picture.fitted({otherwise.size, otherwise.size})) : set(otherwise);
}

bool image_t::on_expose(GdkEventExpose* event) {
    if (!drawing_)
        return false; // GTK shows the picture, if there is one
    const canvas_t canvas(gtk(), event);
    const extent_t room = canvas.size();
    const int32_t side = scaled(drawing_.size);
    paint_drawing(canvas, drawing_, {(room.width - side) / 2, (room.height - side) / 2});
    return true;
}

} // namespace app
