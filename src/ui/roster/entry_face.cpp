#include "ui/roster/entry_face.h"

#include "base/text/display_text.h"
#include "base/text/format.h"
#include "ui/toolkit/id_color.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr color_t selected_grey = rgb(204, 208, 196);
constexpr int32_t button_width = 40;
constexpr text_style_t big_name = {.font = "DejaVu Sans 12"};
constexpr text_style_t small_name = {.font = "DejaVu Sans 10"};

struct state_look_t {
    const char* text;
    drawing_t drawing;
};
constexpr state_look_t state_looks[] = {
    {"kl.abook.item.online.na", {"offline", 20, rule_grey}},
    {"kl.abook.item.online.off", {"online", 20, alert_red}},
    {"kl.abook.item.online.on", {"available", 20, accept_green}},
    {"kl.abook.item.online.unmonitored", {}},
};

// On a picture of any colours.
void draw_mark(cell_painter_t& to, const drawing_t& mark, const rect_t& place, bool is_on_picture) {
    if (!mark)
        return;
    if (is_on_picture)
        to.draw({"circle_filled", place.width(), {255, 255, 255, 200}}, place.top_left());
    to.draw(mark,
            place.top_left() + point_t{(place.width() - mark.size) / 2, (place.height() - mark.size) / 2});
}

string_t readable(const string_t& text, const roster_item_t& item) { // an ID stands in groups
    return item.cid != 0 && text == string_format("%u", item.cid) ? format_thousands(item.cid) : text;
}

rect_t square(int32_t left, int32_t top, int32_t size) {
    return {left, top, left + size, top + size};
}

} // namespace

const char* state_text(presence_t state) {
    return state_looks[static_cast<size_t>(state)].text;
}

// In a local network, computers have neither alias nor ID.
string_t address_tooltip(const roster_item_t& item) {
    const bool has_both = !item.alias.is_empty() && item.cid != 0;
    if (!has_both)
        return address_text(item);
    return string_format(runtime_format(tr("kl.connect.id.tooltip_ext")), item.alias, item.cid);
}

tile_style_t entry_face_t::style() const {
    const color_t background = place == entry_place_t::suggestions ? white : page_grey;
    switch (look) {
    case entry_look_t::rows:
        return {.size = {-1, 38},
                .spacing = place == entry_place_t::suggestions ? 0 : 5,
                .background = background};
    case entry_look_t::small_tiles:
        return {.size = {210, 44}, .spacing = 10, .background = background};
    default:
        return {.size = {210, 158}, .spacing = 10, .background = background};
    }
}

int32_t entry_face_t::row_right() const {
    const bool has_menu = place != entry_place_t::suggestions;
    return (static_cast<int32_t>(buttons.size()) + (has_menu ? 1 : 0)) * button_width + 2;
}

entry_face_t::parts_t entry_face_t::parts(extent_t size) const {
    parts_t parts;
    if (look == entry_look_t::rows) {
        parts.picture = {1, 1, 51, size.height - 1};
        parts.state = square(63, (size.height - 24) / 2, 24);
        const int32_t right = size.width - row_right();
        const bool is_narrow = place == entry_place_t::suggestions; // there one address has to do
        const int32_t column = std::max(0, (right - row_left - 2 * column_gap) / 3);
        int32_t left = row_left;
        const auto add_column = [&](rect_t& part, int32_t width) {
            part = {left, 1, left + width, size.height - 1};
            left += width + column_gap;
        };
        add_column(parts.name, is_narrow ? column * 3 / 2 : column);
        add_column(parts.address, is_narrow ? right - left : column);
        if (!is_narrow)
            add_column(parts.id, column);
        left = right;
        for (size_t i = 0; i < buttons.size(); ++i, left += button_width)
            parts.buttons.push_back({left, 1, left + button_width, size.height - 1});
        if (place != entry_place_t::suggestions)
            parts.more = {left, 1, left + button_width, size.height - 1};
        return parts;
    }
    const int32_t more_left = size.width - 31;
    if (look == entry_look_t::small_tiles) {
        parts.picture = {1, 1, 51, size.height - 1};
        parts.state = square(2, 2, 20);
        parts.name = {57, 1, more_left, size.height - 1};
        parts.more = {more_left, 1, size.width - 1, size.height - 1};
        return parts;
    }
    constexpr int32_t picture_bottom = 121;
    parts.picture = {1, 1, size.width - 1, picture_bottom};
    parts.state = square(5, 5, 24);
    if (place == entry_place_t::contacts)
        parts.star = square(size.width - 29, 5, 24);
    parts.name = {7, picture_bottom, more_left - 5, size.height - 1};
    parts.more = {more_left, picture_bottom, size.width - 1, size.height - 1};
    return parts;
}

void entry_face_t::paint(cell_painter_t& to, const tile_look_t& tile, const content_t& content) const {
    const extent_t size = to.size();
    const parts_t places = parts(size);
    const bool is_row = look == entry_look_t::rows;
    const bool is_big = look == entry_look_t::big_tiles;
    const bool is_plain = place == entry_place_t::suggestions;
    const auto is_hot = [&](const rect_t& part) {
        return tile.pointer && part.contains_point(*tile.pointer);
    };

    to.fill(rect_t(size),
            tile.is_selected           ? selected_grey
            : is_plain && tile.pointer ? light_blue
            : is_row && !is_plain      ? page_grey
                                       : white);
    if (!is_plain)
        to.frame(rect_t(size), frame_grey);

    const roster_item_t& item = content.entry.item;
    if (content.picture.is_set() && !(is_big && place == entry_place_t::nearby)) {
        to.cover(places.picture, content.picture);
    } else {
        to.fill(places.picture, id_to_color(item.cid, true), id_to_color(item.cid, false));
        if (place != entry_place_t::nearby || !is_big) {
            const int32_t side = is_big ? 96 : 30;
            const rect_t& room = places.picture;
            to.draw({"monitor", side, {255, 255, 255, 128}},
                    room.top_left() + point_t{(room.width() - side) / 2, (room.height() - side) / 2});
        }
    }
    if (is_big && place == entry_place_t::nearby) { // he tells who he is
        const rect_t portrait = square(20, 20, 56);
        if (content.picture.is_set())
            to.cover(portrait, content.picture);
        else
            to.draw({"monitor", 56, white}, portrait.top_left());
        const int32_t right = size.width - 10;
        to.write(item.name, {87, 24, right, 44}, {.font = "Sans 10", .color = white});
        to.write(content.entry.computer, {87, 48, right, 68}, {.font = "Sans Light 10", .color = white});
        to.write(content.entry.system, {20, 92, right, 112}, {.font = "Sans Light 9", .color = white});
    }

    draw_mark(to, state_looks[static_cast<size_t>(content.state)].drawing, places.state, !is_row);
    if (content.is_waking)
        draw_mark(
            to,
            {"power", is_big ? 18 : 14, black},
            square(places.picture.left + 4, places.picture.bottom - (is_big ? 28 : 22), is_big ? 24 : 18),
            true);
    if (!places.star.is_empty())
        draw_mark(to,
                  {content.is_favorite ? "star_filled" : "star",
                   18,
                   content.is_favorite || is_hot(places.star) ? warning_amber : dark_grey},
                  places.star,
                  true);

    const rect_t& room = places.name;
    if (place != entry_place_t::nearby) {
        to.write(readable(content.name, item), room, is_big ? big_name : small_name);
    } else if (is_big) { // his name stands above
        to.write(readable(address_text(item), item), room, big_name);
    } else { // in a school, all may have the same name
        const int32_t middle = (room.top + room.bottom) / 2;
        to.write(content.name, {room.left, room.top + 2, room.right, middle}, small_name);
        to.write(content.entry.computer, {room.left, middle, room.right, room.bottom - 2}, small_name);
    }
    if (is_row) {
        to.write(is_plain                ? readable(address_text(item), item)
                 : item.alias.is_empty() ? item.address
                                         : item.alias,
                 places.address,
                 small_name);
        if (!is_plain && item.cid != 0)
            to.write(format_thousands(item.cid), places.id, small_name);
    }
    const auto draw_button = [&](const rect_t& part, const drawing_t& drawing) {
        if (part.is_empty())
            return;
        if (is_hot(part))
            to.fill(part, rgb(210, 210, 210));
        draw_mark(to, drawing, part, false);
    };
    for (size_t i = 0; i < places.buttons.size(); ++i)
        draw_button(places.buttons[i], buttons[i]);
    draw_button(places.more, {"more", 20});
}

} // namespace app
