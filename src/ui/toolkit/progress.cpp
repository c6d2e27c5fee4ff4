/*
 * Shows progress in two ways: as a column painted here that rises from the bottom with a
 * percentage, and as GTK's own spinner, which turns from the start.
 */
#include "ui/toolkit/progress.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"
#include "ui/toolkit/scale.h"

namespace app {

progress_bar_t::progress_bar_t() : widget_t(gtk_hbox_new(FALSE, 0)) {
    set_size({16, 20}); // as a drawing in the address field
    signals_t(this, gtk()).connect<&progress_bar_t::on_expose>("expose-event");
}

void progress_bar_t::set_value(uint32_t percent) {
    const uint32_t before = std::exchange(percent_, std::min(percent, 100u));
    if (before != percent_)
        redraw();
}

bool progress_bar_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    rect_t bar(canvas.size());
    fill(canvas, bar, white);
    frame(canvas, bar, frame_grey, 2);
    bar.inflate(-scaled(3));
    // The bottom stays and the top edge moves: at 25 percent, an inner height of 14 gives 14 * 25
    // / 100 = 3 rows.
    bar.top = bar.bottom - bar.height() * static_cast<int32_t>(percent_) / 100;
    fill(canvas, bar, light_blue);
    return true;
}

spinner_t::spinner_t() : widget_t(gtk_spinner_new()) {
    set_size({25, 25});
    gtk_spinner_start(GTK_SPINNER(gtk()));
}

} // namespace app
