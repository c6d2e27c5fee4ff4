#pragma once

#include "ui/toolkit/button.h"
#include "ui/toolkit/wrap_box.h"

namespace app {

// Says which of the entries show, where not all do, and offers all.
class filter_bar_t : public column_t {
public:
    filter_bar_t(callable_t<void(const string_t& tag)> removed, callable_t<void()> reset);
    void show(const std::vector<string_t>& tags, const string_t& text);

private:
    const callable_t<void(const string_t&)> removed_;
    std::vector<string_t> shown_tags_;
    wrap_box_t tags_{{.most_rows = 3}};
    row_t tag_row_;
    label_t text_{"", {.is_cut = true}};
    row_t text_row_;
};

} // namespace app
