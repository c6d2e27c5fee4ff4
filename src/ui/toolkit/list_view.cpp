#include "ui/toolkit/list_view.h"

#include "base/errors/exception.h"

namespace app {

list_view_t::list_view_t(const list_style_t& style)
    : long_list_t(style, {.text =
                              [this](uint32_t row, uint32_t column) {
                                  const std::vector<string_t>& texts = rows_[row].content.texts;
                                  return column < texts.size() ? texts[column] : string_t();
                              },
                          .drawing = [this](uint32_t row) { return rows_[row].content.drawing; }}) {
    make_room_for_drawings(false);
}

void list_view_t::show_rows() {
    std::vector<row_key_t> keys;
    keys.reserve(rows_.size());
    for (const kept_row_t& row : rows_)
        keys.push_back(row.key);
    show(std::move(keys));
}

void list_view_t::fit(const list_row_t& row) {
    for (size_t i = 0; i < row.texts.size(); ++i)
        widen(static_cast<uint32_t>(i), row.texts[i]);
    if (row.drawing)
        make_room_for_drawings(true);
}

uint32_t list_view_t::add(const list_row_t& row) {
    rows_.push_back({++last_key_, row});
    fit(row);
    show_rows();
    return static_cast<uint32_t>(rows_.size() - 1);
}

void list_view_t::set(uint32_t row, const list_row_t& content) {
    if (row >= rows_.size())
        throw invalid_argument_exception_t("row");
    rows_[row].content = content;
    fit(content);
    show_rows();
}

void list_view_t::remove(uint32_t row) {
    if (row >= rows_.size())
        throw invalid_argument_exception_t("row");
    rows_.erase(rows_.begin() + row);
    show_rows();
}

void list_view_t::clear() {
    rows_.clear();
    show_rows();
}

} // namespace app
