#include "ui/toolkit/panned_area.h"

#include "ui/toolkit/gtk_signals.h"

namespace app {

panned_area_t::panned_area_t(child_t content) : scroll_area_t(std::move(content)) {
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(gtk()), GTK_POLICY_AUTOMATIC, GTK_POLICY_NEVER);
    gtk_widget_set_can_focus(gtk(), FALSE); // the Tab key leads on to the first control
    // It gets the height that there is. One that asked for more would be cut off: no scroll bar leads there.
    gtk_widget_set_size_request(gtk_bin_get_child(GTK_BIN(holder())), -1, 1);
    signals_t(this, gtk()).connect<&panned_area_t::on_size_request>("size-request");
}

void panned_area_t::on_size_request(GtkRequisition* needed) {
    *needed = gtk_bin_get_child(GTK_BIN(holder()))->requisition; // without what is set above
}

} // namespace app
