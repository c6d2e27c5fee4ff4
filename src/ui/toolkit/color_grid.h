#pragma once

#include "base/system/color.h"
#include "ui/toolkit/widget.h"

namespace app {

// Cells of plain colours, which fill it.
class color_grid_t final : public widget_t {
public:
    color_grid_t();
    void set(uint32_t columns, std::vector<color_t> cells); // row after row

private:
    bool on_expose(GdkEventExpose* event);

    uint32_t columns_ = 0;
    std::vector<color_t> cells_;
};

} // namespace app
