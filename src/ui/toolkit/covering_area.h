#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// The uppermost part of a column. While it covers, it takes no room: it lies over what follows, and that
// stays where it is when this comes and goes.
class covering_area_t final : public container_t {
public:
    explicit covering_area_t(child_t content);
    void set_covering(bool on);
    int32_t height() const { return height_; } // that it needs

private:
    void on_size_request(GtkRequisition* needed);
    void on_size_allocate(GdkRectangle* place);

    bool is_covering_ = false;
    int32_t height_ = 0;
};

} // namespace app
