#include "ui/accept/hover_popup.h"

#include <gtk/gtk.h>

#include "ui/toolkit/scale.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr int32_t way = 5;            // from one to the other
constexpr uint32_t patience_ms = 400; // for that

} // namespace

class hover_popup_t::panel_t : public window_t {
public:
    explicit panel_t(child_t content) : window_t(gtk_window_new(GTK_WINDOW_POPUP), {.icon = {}}) {
        whole_.add(grow(std::make_unique<yielding_area_t>(whole_, std::move(content))));
        set_content(whole_);
    }
    void show_beside(rect_t anchor) {
        anchor.inflate(scaled(way), 0, scaled(way), 0);
        place_beside(anchor, popup_side_t::right);
        set_visible(true);
        place_beside(anchor, popup_side_t::right); // wrapped texts know their height only now
    }

private:
    column_t whole_;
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
    own.inflate(scaled(way));
    more.inflate(scaled(way));
    return own.contains_point(pointer) || more.contains_point(pointer);
}

} // namespace app
