#pragma once

#include "ui/toolkit/layout.h"

namespace app {

// Pages under the tabs of the desktop's own look. The tabs are widgets, too.
class notebook_t : public container_t {
public:
    notebook_t();
    ~notebook_t() override;
    void add(child_t page, child_t tab); // at the end
    using container_t::count;
    using container_t::remove;
    void select(const widget_t& page);
    bool is_selected(const widget_t& page) const;
};

} // namespace app
