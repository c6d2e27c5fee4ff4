#include "ui/toolkit/covering_area.h"

#include "ui/toolkit/gtk_signals.h"

namespace app {

covering_area_t::covering_area_t(child_t content) : container_t(gtk_event_box_new()) {
    gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(content)).widget);
    signals_t(this, gtk())
        .connect<&covering_area_t::on_size_request>("size-request")
        .connect<&covering_area_t::on_size_allocate>("size-allocate");
}

void covering_area_t::set_covering(bool on) {
    if (std::exchange(is_covering_, on) == on)
        return;
    // GL draws into a window of the X server, and only another one can lie above that.
    if (GdkWindow* const window = gtk_widget_get_window(gtk()))
        gdk_window_ensure_native(window);
    gtk_widget_queue_resize(gtk());
}

void covering_area_t::on_size_request(GtkRequisition* needed) {
    height_ = needed->height;
    if (is_covering_)
        needed->height = 0;
}

void covering_area_t::on_size_allocate(GdkRectangle* place) {
    if (!is_covering_)
        return;
    if (place->height != height_) {
        GdkRectangle whole = *place;
        whole.height = height_;
        return gtk_widget_size_allocate(gtk(), &whole);
    }
    if (GdkWindow* const window = gtk_widget_get_window(gtk()))
        gdk_window_raise(window); // what was shown since lies above it
}

} // namespace app
