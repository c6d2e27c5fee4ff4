#include "ui/toolkit/color_grid.h"

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/paint.h"

namespace app {

color_grid_t::color_grid_t() : widget_t(gtk_hbox_new(FALSE, 0)) {
    signals_t(this, gtk()).connect<&color_grid_t::on_expose>("expose-event");
}

void color_grid_t::set(uint32_t columns, std::vector<color_t> cells) {
    columns_ = columns;
    cells_ = std::move(cells);
    redraw();
}

bool color_grid_t::on_expose(GdkEventExpose* event) {
    const canvas_t canvas(gtk(), event);
    const auto rows = columns_ ? static_cast<int32_t>(cells_.size() / columns_) : 0;
    const auto columns = static_cast<int32_t>(columns_);
    const extent_t size = canvas.size();
    for (int32_t row = 0; row < rows; ++row) {
        for (int32_t column = 0; column < columns; ++column)
            fill(canvas,
                 {column * size.width / columns,
                  row * size.height / rows,
                  (column + 1) * size.width / columns,
                  (row + 1) * size.height / rows},
                 cells_[static_cast<size_t>(row * columns + column)]);
    }
    return true;
}

} // namespace app
