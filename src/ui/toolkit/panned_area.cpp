#include "ui/toolkit/panned_area.h"

#include "ui/toolkit/gtk_signals.h"

namespace app {

namespace {

// Its content has just the place that it gets itself, whatever it has asked for.
class frame_t final : public container_t {
public:
    explicit frame_t(child_t content) : container_t(gtk_event_box_new()) {
        gtk_event_box_set_visible_window(GTK_EVENT_BOX(gtk()), FALSE);
        gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(content)).widget);
    }
};

} // namespace

panned_area_t::panned_area_t(child_t content) : scroll_area_t(std::make_unique<frame_t>(std::move(content))) {
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(gtk()), GTK_POLICY_AUTOMATIC, GTK_POLICY_NEVER);
    gtk_widget_set_can_focus(gtk(), FALSE); // the Tab key leads on to the first control
    signals_t(this, gtk_bin_get_child(GTK_BIN(holder())))
        .connect<&panned_area_t::on_content_size_request>("size-request", true);
    signals_t(this, gtk()).connect<&panned_area_t::on_size_request>("size-request");
}

// Its part of the window has no scroll bar for the height, and would cut off what is higher.
void panned_area_t::on_content_size_request(GtkRequisition* needed) {
    content_ = {needed->width, needed->height};
    needed->height = 0;
}

void panned_area_t::on_size_request(GtkRequisition* needed) {
    *needed = {content_.width, content_.height};
}

} // namespace app
