#pragma once

#include "ui/toolkit/layout.h"

namespace app {

struct wrap_layout_t {
    int32_t spacing = 5;     // between the children, and between the rows
    int32_t row_height = 24; // at least
    uint32_t most_rows = 0;  // it is as high as its content, up to these; 0: as the size says
    extent_t size = {-1, -1};
    color_t background = page_grey;
};

// Its children stand like words in a paragraph, in the order in which they were added, with scroll bars where
// there are too many. One that is wider than a row has a row for itself.
class wrap_box_t : public container_t {
public:
    explicit wrap_box_t(const wrap_layout_t& layout = {});
    template <std::convertible_to<child_t>... C>
    void add(C&&... children) {
        (append(std::forward<C>(children)), ...);
    }
    using container_t::clear;
    using container_t::count;
    using container_t::remove;

private:
    void append(child_t child);
    int32_t arrange(int32_t width, bool moves) const; // the height that it takes
    void on_size_request(GtkRequisition* needed);
    void on_area_size_request(GtkRequisition* needed);
    void on_size_allocate(GdkRectangle* place);

    const wrap_layout_t layout_;
    int32_t width_ = 0;
};

} // namespace app
