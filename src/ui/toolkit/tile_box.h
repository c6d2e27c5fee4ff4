#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// Panels in rows, which follow the width. Each stands in the first place that has room for it, so a narrow
// one fills what a broad one has left free above. Those of a row are equally high.
//
//   | address        | status  |
//   | remote device  | version |           address, remote device, status, version
struct tile_box_layout_t {
    int32_t spacing = 10;
    bool is_centered = false; // each row
};

class tile_box_t : public container_t {
public:
    explicit tile_box_t(const tile_box_layout_t& layout = {});
    template <std::convertible_to<child_t>... C>
    explicit tile_box_t(const tile_box_layout_t& layout, C&&... children) : tile_box_t(layout) {
        add(std::forward<C>(children)...);
    }
    template <std::convertible_to<child_t>... C>
    void add(C&&... children) {
        (append(std::forward<C>(children)), ...);
    }
    using container_t::clear;
    using container_t::count;
    using container_t::remove;

private:
    struct tile_t {
        GtkWidget* widget;
        rect_t place; // as seen from here
    };
    void append(child_t child);
    std::vector<tile_t> arrange(int32_t width) const;
    void on_size_request(GtkRequisition* needed);
    void on_size_allocate(GdkRectangle* place);

    const tile_box_layout_t layout_;
    int32_t width_ = 0;
};

} // namespace app
