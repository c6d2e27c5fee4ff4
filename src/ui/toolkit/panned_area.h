#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// As large as its content. Where the screen is too narrow for that, it scrolls sideways. How to do with less
// height is left to the content.
class panned_area_t final : public scroll_area_t {
public:
    explicit panned_area_t(child_t content);

private:
    void on_size_request(GtkRequisition* needed);
};

} // namespace app
