#include "ui/roster/sort_titles.h"

#include "ui/toolkit/texts.h"

namespace app {

namespace {

button_style_t title_style(const char* arrow = nullptr) {
    return {.end_drawing = {arrow, 12, rule_grey},
            .hovered = frame_grey,
            .pressed = frame_grey,
            .has_outline = false,
            .align = 0,
            .size = {-1, 28}};
}

} // namespace

sort_titles_t::sort_titles_t(const entry_face_t& rows, callable_t<void(uint32_t)> clicked) {
    using vorlix::roster_place_t;
    const auto title = [&](uint32_t key, const char* text) -> button_t& {
        titles_.push_back({key,
                           std::make_unique<button_t>(
                               text ? tr(text) : "", [clicked, key] { clicked(key); }, title_style())});
        return *titles_.back().button;
    };
    constexpr int32_t state_left = 56;
    button_t& state = title(roster_place_t::by_state, nullptr);
    state.set_tooltip(tr("kl.abook.sort.state"));
    state.set_size({entry_face_t::row_left - state_left - 2, -1});
    add(gap({state_left, -1}),
        state,
        gap({2, -1}),
        grow(row({.spacing = entry_face_t::column_gap, .same_sizes = true},
                 grow(title(roster_place_t::by_name, "kl.abook.sort.name")),
                 grow(title(roster_place_t::by_address, "kl.abook.sort.alias")),
                 grow(title(roster_place_t::by_id, "kl.abook.sort.cid")))),
        gap({rows.row_right(), -1}));
    show_order(roster_place_t::no_order, false);
}

void sort_titles_t::show_order(uint32_t key, bool is_descending) {
    for (const title_t& title : titles_)
        title.button->set_style(title_style(title.key != key ? nullptr
                                            : is_descending  ? "chevron_down"
                                                             : "chevron_up"));
}

} // namespace app
