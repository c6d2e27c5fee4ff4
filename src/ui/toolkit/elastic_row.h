#pragma once

#include <vector>

#include "ui/toolkit/layout.h"

namespace app {

// A row in which some children are as wide as they like to be only where there is room for that, as a search
// field in a bar:
//
//   elastic_row_t bar_{{.spacing = 5}, {{search_, 140, 300}}, search_, find_};
class elastic_row_t : public row_t {
public:
    struct elastic_t {
        widget_t& child;
        int32_t least, most; // of its width
    };
    template <std::convertible_to<child_t>... C>
    elastic_row_t(const layout_t& layout, std::vector<elastic_t> elastic, C&&... children)
        : row_t(layout, std::forward<C>(children)...), elastic_(std::move(elastic)) {
        begin();
    }

private:
    void begin();
    void set_part(double part);
    int32_t width_of(const elastic_t& child) const;
    void on_size_request(GtkRequisition* needed);
    void on_size_allocate(GdkRectangle* place);

    const std::vector<elastic_t> elastic_;
    double part_ = 0; // of what they would like beyond the least
};

} // namespace app
