#include "ui/toolkit/elastic_row.h"

#include <algorithm>
#include <cmath>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/scale.h"

namespace app {

void elastic_row_t::begin() {
    set_part(0);
    signals_t(this, gtk())
        .connect<&elastic_row_t::on_size_request>("size-request", true)
        .connect<&elastic_row_t::on_size_allocate>("size-allocate", true);
}

void elastic_row_t::set_part(double part) {
    part_ = part;
    for (const elastic_t& each : elastic_)
        each.child.set_size({width_of(each), -1});
}

int32_t elastic_row_t::width_of(const elastic_t& child) const {
    return child.least + static_cast<int32_t>((child.most - child.least) * part_);
}

// A window must be able to get as narrow as with the least of them. To the pixel, or each new width would ask
// for another one.
void elastic_row_t::on_size_request(GtkRequisition* needed) {
    for (const elastic_t& each : elastic_) {
        if (each.child.is_visible())
            needed->width -= scaled(width_of(each)) - scaled(each.least);
    }
}

void elastic_row_t::on_size_allocate(GdkRectangle* place) {
    GtkRequisition least;
    gtk_widget_get_child_requisition(gtk(), &least);
    int32_t wanted = 0;
    for (const elastic_t& each : elastic_)
        wanted += each.child.is_visible() ? scaled(each.most - each.least) : 0;
    if (wanted == 0)
        return;
    const double part = std::clamp(static_cast<double>(place->width - least.width) / wanted, 0.0, 1.0);
    if (std::abs(part - part_) * wanted >= 1) // else rounding would go on for ever
        set_part(part);
}

} // namespace app
