#include <algorithm>
#include <vector>

#include "ui/main/page.h"

namespace app {

namespace {

struct page_row_t {
    main_page_kind_t kind;
    std::unique_ptr<page_t> (*make)(page_frame_t& frame);
};

// New sessions and the session itself belong to the window.
const std::vector<page_row_t> rows = {};

} // namespace

std::unique_ptr<page_t> make_page(main_page_kind_t kind, page_frame_t& frame) {
    const auto row = std::ranges::find(rows, kind, &page_row_t::kind);
    return row == rows.end() ? nullptr : row->make(frame);
}

bool has_page(main_page_kind_t kind) {
    return std::ranges::find(rows, kind, &page_row_t::kind) != rows.end();
}

} // namespace app
