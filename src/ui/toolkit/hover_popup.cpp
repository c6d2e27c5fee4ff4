#include "ui/toolkit/hover_popup.h"

#include <gtk/gtk.h>

#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/window.h"

namespace app {

namespace {

constexpr int32_t way = 5;            // from one to the other
constexpr uint32_t patience_ms = 400; // for that

} // namespace

class hover_popup_t::panel_t : public window_t {
public:
    panel_t() : window_t(gtk_window_new(GTK_WINDOW_POPUP), {.icon = {}}) {}
    void show_beside(rect_t anchor) {
        anchor.inflate(scaled(way), 0, scaled(way), 0);
        place_beside(anchor, popup_side_t::right);
        set_visible(true);
        place_beside(anchor, popup_side_t::right); // wrapped texts know their height only now
    }
};

hover_popup_t::hover_popup_t(const string_t& text, child_t content)
    : control_t(keys_t::space_and_return), label_(text, {.color = rgb(6, 69, 173)}),
      panel_(std::make_unique<panel_t>()) {
    content_.add(grow(std::make_unique<yielding_area_t>(content_, std::move(content))));
    set_content(label_);
    show_hand();
}

hover_popup_t::~hover_popup_t() = default;

void hover_popup_t::click() {
    if (is_hovered())
        return open();
    panel_->set_visible(false);
    popup_.set_content(content_);
    popup_.show_under(*this);
    popup_.focus_first();
}

void hover_popup_t::draw(cairo_t* to, extent_t size) {
    if (is_focused())
        frame(to, rect_t(size), strong_blue);
}

void hover_popup_t::on_look_changed() {
    if (is_hovered() && !panel_->is_visible() && !popup_.is_visible())
        open();
}

void hover_popup_t::open() {
    panel_->set_content(content_);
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
