#include "ui/toolkit/long_list.h"

#include <gtk/gtk.h>

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/scale.h"

namespace app {

namespace {

constexpr int32_t row_height = 23;
constexpr int32_t cell_border = 6; // beside a text
constexpr int32_t drawing_room = 22;
constexpr int32_t picture_side = 16;
constexpr int32_t order_room = 24; // for the arrow beside a title

} // namespace

long_list_t::long_list_t(const list_style_t& style, list_source_t source)
    : column_t(layout_t{.border = 1, .size = style.size, .panel = framed}), source_(std::move(source)),
      selection_(style.selects_many),
      rows_({.size = {-1, row_height}, .background = white},
            {.paint = {this, &long_list_t::paint},
             .name = [this](uint32_t row) { return source_.text(row, 0); },
             .spoken = {this, &long_list_t::all_texts},
             .name_place = [this](extent_t row) { return text_place(0, row); },
             .is_editable = source_.is_editable},
            &selection_) {
    const cell_painter_t painter(gtk(), nullptr, {});
    for (const list_column_t& about : style.columns) {
        const uint32_t index = static_cast<uint32_t>(columns_.size());
        std::unique_ptr<widget_t> title = gap({-1, 0});
        if (style.has_titles) {
            title = button(
                about.title, [this, index] { call_handler(title_clicked_, index); }, title_style(about));
        }
        if (!about.grows) { // one that does cuts its texts
            const int32_t title_width = painter.text_width(about.title, {.is_bold = true});
            const int32_t width = std::max(title_width ? title_width + order_room : 0,
                                           painter.text_width(about.widest) + (index ? 0 : drawing_room));
            title->set_size({width + 2 * cell_border, about.title.is_empty() ? 0 : row_height});
        }
        titles_.add(about.grows ? grow(*title) : child_t(*title));
        columns_.push_back({about, std::move(title)});
    }
    titles_.add(*corner_);
    add(titles_, grow(scroll_area(rows_)));
    signals_t(this, rows_.gtk()).connect<&long_list_t::on_rows_placed>("size-allocate", true);
    signals_t(this, gtk())
        .connect<&long_list_t::on_size_request>("size-request", true)
        .connect<&long_list_t::on_placed>("size-allocate");
}

button_style_t long_list_t::title_style(const list_column_t& column, const char* order) const {
    return {.end_drawing = {order, 12},
            .text = disabled_grey,
            .has_outline = false,
            .is_bold = true,
            .align = column.is_number ? 1.0F : 0.0F,
            .size = {-1, row_height}};
}

void long_list_t::show_order(uint32_t column, bool is_descending) {
    for (uint32_t i = 0; i < columns_.size(); ++i)
        if (auto* const title = dynamic_cast<button_t*>(columns_[i].title.get()))
            title->set_style(title_style(columns_[i].about,
                                         i != column     ? nullptr
                                         : is_descending ? "sort_down"
                                                         : "sort_up"));
}

void long_list_t::on_rows_placed(GdkRectangle* place) {
    const int32_t bar = titles_.gtk()->allocation.width - place->width;
    if (bar >= 0 && bar != corner_->gtk()->allocation.width)
        corner_->set_size({unscaled(bar), 0});
}

// Columns that needn't show don't make the window wide.
void long_list_t::on_size_request(GtkRequisition* needed) {
    for (const shown_column_t& column : columns_)
        if (column.about.needs_width && column.title->is_visible())
            needed->width -= column.title->gtk()->requisition.width;
}

void long_list_t::on_placed(GdkRectangle* place) {
    for (const shown_column_t& column : columns_)
        if (const bool fits = unscaled(place->width) >= column.about.needs_width;
            fits != column.title->is_visible())
            column.title->set_visible(fits);
}

rect_t long_list_t::cell(uint32_t column, extent_t row) const {
    if (!columns_[column].title->is_visible())
        return {};
    const GtkAllocation& all = titles_.gtk()->allocation;
    const GtkAllocation& own = columns_[column].title->gtk()->allocation;
    const int32_t left = unscaled(own.x - all.x);
    return {left, 0, std::min(row.width, left + unscaled(own.width)), row.height};
}
rect_t long_list_t::text_place(uint32_t column, extent_t row) const {
    rect_t place = cell(column, row);
    place.left += column || !source_.picture ? 0 : drawing_room;
    return place;
}

string_t long_list_t::all_texts(uint32_t row) const {
    string_t result;
    for (uint32_t column = 0; column < columns_.size(); ++column)
        if (const string_t text = source_.text(row, column); !text.is_empty())
            result += (result.is_empty() ? string_t() : string_t(", ")) + text;
    return result;
}

void long_list_t::paint(cell_painter_t& to, const tile_look_t& look) const {
    const extent_t size = to.size();
    if (look.is_selected)
        to.fill(rect_t(size), selected_blue);
    for (uint32_t column = 0; column < columns_.size(); ++column) {
        rect_t place = text_place(column, size);
        place.left += cell_border;
        place.right -= cell_border;
        if (!column && source_.picture)
            to.draw(source_.picture(look.tile),
                    {{cell_border, (size.height - picture_side) / 2}, {picture_side, picture_side}});
        to.write(source_.text(look.tile, column),
                 place,
                 {.align = columns_[column].about.is_number ? 1.0F : 0.0F});
    }
}

} // namespace app
