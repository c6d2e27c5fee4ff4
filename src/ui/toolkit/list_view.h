#pragma once

#include "ui/toolkit/long_list.h"

namespace app {

struct list_row_t {
    std::vector<string_t> texts; // one a column
    drawing_t drawing = {};      // before the first of them
};

// A list that keeps its rows itself, for a few of them. Its columns become as wide as their texts.
class list_view_t : public long_list_t {
public:
    explicit list_view_t(const list_style_t& style = {});

    uint32_t add(const list_row_t& row); // at the end; its index
    void set(uint32_t row, const list_row_t& content);
    void remove(uint32_t row);
    void clear();

private:
    void show_rows();
    void fit(const list_row_t& row);

    struct kept_row_t {
        row_key_t key;
        list_row_t content;
    };
    std::vector<kept_row_t> rows_;
    row_key_t last_key_ = 0;
};

} // namespace app
