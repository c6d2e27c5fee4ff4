#include "ui/accept/hover_popup.h"

#include "ui/toolkit/monitor.h"
#include "ui/toolkit/scale.h"
#include <gtk/gtk.h>

namespace app {

namespace {

constexpr uint32_t patience_ms = 400; // for the way from one to the other

} // namespace

class hover_popup_t::panel_t : public container_t {
public:
    explicit panel_t(child_t content) : container_t(gtk_window_new(GTK_WINDOW_POPUP)) {
        gtk_container_add(GTK_CONTAINER(gtk()), take(std::move(content)).widget);
    }
    // Beside the anchor, as far as its monitor has room.
    void show_beside(const rect_t& anchor) {
        GtkRequisition size;
        gtk_widget_size_request(gtk(), &size);
        const rect_t monitor = monitor_at(gtk(), anchor.top_left());
        const int x = std::min(anchor.right + scaled(5), monitor.right - size.width);
        const int y = std::min(anchor.top, monitor.bottom - size.height);
        gtk_window_move(GTK_WINDOW(gtk()), std::max(monitor.left, x), std::max(monitor.top, y));
        set_visible(true);
    }
};

hover_popup_t::hover_popup_t(const string_t& text, child_t content)
    : control_t(keys_t::none), label_(text, {.color = rgb(6, 69, 173)}),
      panel_(std::make_unique<panel_t>(std::move(content))) {
    set_content(label_);
    show_hand();
    on_click({this, &hover_popup_t::open});
}

hover_popup_t::~hover_popup_t() = default;

void hover_popup_t::on_look_changed() {
    if (is_hovered() && !panel_->is_visible())
        open();
}

void hover_popup_t::open() {
    panel_->show_beside(place());
    patience_.start(patience_ms);
}

void hover_popup_t::close_if_left() {
    if (has_pointer())
        return;
    patience_.stop();
    panel_->set_visible(false);
}

bool hover_popup_t::has_pointer() const {
    point_t pointer;
    gdk_display_get_pointer(gdk_display_get_default(), nullptr, &pointer.x, &pointer.y, nullptr);
    rect_t own = place();
    rect_t more = panel_->place();
    own.inflate(scaled(5)); // the way from one to the other
    more.inflate(scaled(5));
    return own.contains_point(pointer) || more.contains_point(pointer);
}

} // namespace app
