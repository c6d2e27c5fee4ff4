#pragma once

#include "roster/online_states.h"
#include "ui/roster/entry_actions.h"
#include "ui/toolkit/cell_painter.h"

namespace app {

// How a computer looks as a tile or as a row, and where its parts are.

enum class entry_look_t : uint32_t { big_tiles, rows, small_tiles };

// A computer as it shows. Those nearby tell more of themselves.
struct shown_entry_t {
    roster_item_t item;
    string_t computer = {}; // its host name
    string_t system = {};
    picture_t picture = {}; // else the one that is stored of it
};

struct entry_face_t {
    entry_look_t look;
    entry_place_t place;
    std::vector<drawing_t> buttons = {}; // of a row

    tile_style_t style() const;

    struct parts_t {
        rect_t picture, state, star, name, address, id, more;
        std::vector<rect_t> buttons;
    };
    parts_t parts(extent_t size) const;

    struct content_t {
        const shown_entry_t& entry;
        string_t name;
        picture_t picture;
        presence_t state;
        bool is_waking;
        bool is_favorite;
    };
    void paint(cell_painter_t& to, const tile_look_t& look, const content_t& content) const;

    // The room beside the columns of a row, for titles above them.
    static constexpr int32_t row_left = 100;
    static constexpr int32_t column_gap = 11;
    int32_t row_right() const;
};

const char* state_text(presence_t state); // its key
string_t address_tooltip(const roster_item_t& item);

} // namespace app
