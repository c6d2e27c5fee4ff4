#include "ui/toolkit/page_area.h"

#include "ui/toolkit/gtk_signals.h"

namespace app {

page_area_t::page_area_t(child_t content, callable_t<void()> clicked)
    : scroll_area_t(std::move(content)), clicked_(std::move(clicked)) {
    signals_t(this, holder()).connect<&page_area_t::on_press>("button-press-event");
}

bool page_area_t::on_press(GdkEventButton* event) {
    if (event->button != 3 && !(event->state & GDK_CONTROL_MASK))
        clicked_();
    return false;
}

} // namespace app
