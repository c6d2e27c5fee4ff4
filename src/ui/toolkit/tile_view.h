#pragma once

#include <memory>
#include <optional>
#include <unordered_set>
#include <vector>

#include "ui/toolkit/cell_painter.h"
#include "ui/toolkit/cursor_place.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/name_search.h"
#include "ui/toolkit/page_scroll.h"
#include "ui/toolkit/spoken_rows.h"

namespace app {

class tile_view_t;

// What is selected in several views of one page, as if they were one: a click in one view deselects what was
// selected in the others, Shift selects from one into the next, and so the arrow keys lead. It outlives its
// views, which count in the order in which they were made.
class tile_selection_t {
public:
    explicit tile_selection_t(bool selects_many = true) : selects_many_(selects_many) {}
    tile_selection_t(const tile_selection_t&) = delete;
    tile_selection_t& operator=(const tile_selection_t&) = delete;

    void clear();
    void on_change(callable_t<void()> changed) { // or when the same one is chosen again
        changed_ = std::move(changed);
    }

private:
    friend class tile_view_t;
    struct place_t {
        tile_view_t* view = nullptr;
        row_key_t tile = 0;
        uint32_t near = 0;    // where it was last
        bool is_heir = false; // of one that has gone: nobody has chosen it
    };
    enum class how_t { only, toggle, up_to, cursor };
    void choose(tile_view_t& view, uint32_t tile, how_t how);
    bool mark(const place_t& from, const place_t& to); // all between them, and no other; true if that is new
    void tell(bool has_changed);

    const bool selects_many_;
    callable_t<void()> changed_;
    std::vector<tile_view_t*> views_;
    place_t cursor_;
    place_t anchor_; // from which Shift selects
};

struct tile_style_t {
    extent_t size = {220, 170}; // of each; -1 wide is as wide as the view, for rows
    int32_t spacing = 0;
    color_t background = page_grey;
};

// One that is to be painted.
struct tile_look_t {
    uint32_t tile;
    bool is_selected;
    std::optional<point_t> pointer; // where in it, while it is over this one
};

// What is clicked in a tile, where the button goes down and comes up in the same place.
struct tile_button_t {
    rect_t place = {};   // tells apart those of one tile
    bool selects = true; // the tile, too, unlike a star
};
inline std::optional<tile_button_t> only_button(bool is_there) { // of a tile that has no other
    return is_there ? std::optional(tile_button_t()) : std::nullopt;
}

struct tile_source_t {
    callable_t<void(cell_painter_t& to, const tile_look_t& look)> paint;
    callable_t<string_t(uint32_t tile)> name; // which is edited, and found by its first letters
    callable_t<string_t(uint32_t tile)> spoken =
        {}; // all that it shows, for screen readers. Without it, the name
    callable_t<rect_t(extent_t tile)> name_place = {}; // where it is edited. Without it, at the lower edge
    callable_t<bool(uint32_t tile)> is_editable = {};  // by F2. All are, without it
    callable_t<string_t(uint32_t tile, point_t at)> tooltip = {};
    callable_t<std::optional<tile_button_t>(uint32_t tile, point_t at)> button_at = {};
    callable_t<std::optional<bool>(uint32_t tile)> is_open = {}; // in a tree, where others are below it
};

// Tiles or rows that their owner paints: ten thousand cost no more than those that show. It is as high as
// they need, and stands in a scroll_area(), which follows the cursor. All places are pixels at 96 dpi from
// the corner of the tile.
//
//   tile_view_t computers_{{.size = {220, 170}},
//                          {.paint = {this, &page_t::paint}, .name = [this](uint32_t i) { return
//                          found_[i].name; }}};
//   computers_.show(keys(found_));
//
// After each change the owner shows them anew. What is selected stays so, wherever it stands now, and so do
// the place on the page and a name half typed.
class tile_view_t : public container_t, public has_cursor_t, private spoken_rows_t {
public:
    tile_view_t(const tile_style_t& style, tile_source_t source, tile_selection_t* shared = nullptr);
    ~tile_view_t() override;

    void set_style(const tile_style_t& style);
    // No key twice. Those that are hidden for now stay selected, too.
    void show(std::vector<row_key_t> tiles, const std::unordered_set<row_key_t>& hidden = {});
    uint32_t count() const override { return static_cast<uint32_t>(tiles_.size()); }

    // With the width that it has, and how large each is, at 96 dpi.
    uint32_t columns() const;
    extent_t shown_size() const { return cell_painter_t(gtk(), nullptr, tile_size()).size(); }
    void on_width(callable_t<void()> changed) { width_changed_ = std::move(changed); }

    std::vector<uint32_t> selected() const;                               // in order
    bool is_marked(row_key_t key) const { return marked_.contains(key); } // selected, even if it's hidden
    void select(uint32_t tile);                                           // and no other, and shows it
    void redraw_tile(uint32_t tile);                                      // alone
    void deselect(row_key_t key);
    void go_to_start(); // where others have taken the place of all that was there
    void edit(uint32_t tile, const std::optional<string_t>& draft = {}); // its name, or a draft of it
    const string_t& name_before() const { return name_before_; }         // when that began
    // Something comes over the field with the focus, and nobody has asked for it: who writes a name there
    // keeps the old one. Half of the new one would count, since the focus goes.
    static void give_up_name(GtkWidget* focus);
    std::optional<row_key_t> edited() const { return entry_ ? std::optional(edited_tile_) : std::nullopt; }
    std::optional<uint32_t> cursor_tile() const; // which a menu is for, if it's in this view
    // The one that was chosen has gone, and the next one has the cursor.
    bool has_lost_chosen() const { return selection_.cursor_.view == this && selection_.cursor_.is_heir; }
    rect_t place(uint32_t tile) const override; // on the screen
    using widget_t::place;
    rect_t cursor_place() const override;

    void on_select(callable_t<void()> selected) {
        selection_.on_change(std::move(selected));
    } // also in other views
    void on_open(callable_t<void(uint32_t tile)> opened) {
        opened_ = std::move(opened);
    } // double click or Return
    // A right click, or the key for it. A tile that wasn't selected is now, as with a button on it. Beside
    // them, it deselects all and asks, too.
    void on_menu(callable_t<void()> asked) { menu_asked_ = std::move(asked); }
    void on_tile_menu(callable_t<void()> asked) { // and this one does nothing there
        menu_asked_ = std::move(asked);
        is_menu_for_tiles_ = true;
    }
    void on_button(callable_t<void(uint32_t tile, point_t at)> clicked) {
        button_clicked_ = std::move(clicked);
    }
    void on_delete(callable_t<void()> asked) { delete_asked_ = std::move(asked); } // what is selected
    // F2 edits names if this is set. By Return, or when the focus goes elsewhere; Escape gives back the old
    // one.
    void on_edit(callable_t<void(uint32_t tile, const string_t& name)> edited) {
        edited_ = std::move(edited);
    }
    void on_edit_canceled(callable_t<void()> canceled) { edit_canceled_ = std::move(canceled); }
    // The keys Left and Right on a row, and whether the owner has used them.
    void on_turn(callable_t<bool(uint32_t tile, bool is_right)> turned) { turned_ = std::move(turned); }
    void replace_input(callable_t<string_t(const string_t& inserted)> replace) { // of a name, as entry_t does
        replace_input_ = std::move(replace);
    }

private:
    friend class tile_selection_t;
    static constexpr uint32_t nowhere = UINT32_MAX;

    // For screen readers.
    row_key_t key(uint32_t tile) const override { return tiles_[tile]; }
    uint32_t find(row_key_t key, uint32_t near) const override;
    string_t spoken_text(uint32_t tile) const override;
    bool shows(uint32_t tile) const override;
    bool is_selected(uint32_t tile) const override { return marked_.contains(tiles_[tile]); }
    bool has_focus(uint32_t tile) const override;
    std::optional<bool> is_open(uint32_t tile) const override;
    void set_selected(uint32_t tile, bool on) override;

    // In pixels of the screen, from the corner of the view.
    extent_t tile_size() const;
    int32_t height_for(uint32_t count) const;
    rect_t area(uint32_t tile) const;
    uint32_t tile_at(point_t at) const;
    point_t within(uint32_t tile, point_t at) const; // at 96 dpi

    void scroll_to(uint32_t tile);
    struct seen_t { // what is to stay at its place on the screen
        uint32_t tile;
        int32_t top;
    };
    std::vector<seen_t> seen() const; // by those that come first, if they are still there
    struct before_t {                 // a change
        std::vector<seen_t> seen;
        int32_t height;
        bool is_above; // all that one looks at
    };
    before_t remember() const;
    void keep_place(const before_t& before, const std::vector<row_key_t>& tiles);
    bool is_looked_at_below() const; // another view is

    void select_for_menu(uint32_t tile);
    bool step(uint32_t key, tile_selection_t::how_t how);
    tile_view_t* next_view(int32_t direction) const;
    void go_to(uint32_t tile, tile_selection_t::how_t how);
    void place_entry();
    void end_edit(bool is_kept);
    uint32_t cursor() const; // if it is in this view

    bool on_expose(GdkEventExpose* event);
    void on_size_request(GtkRequisition* needed);
    void on_size_allocate(GdkRectangle* place);
    bool on_button_press(GdkEventButton* event);
    bool on_button_release(GdkEventButton* event);
    bool on_motion(GdkEventMotion* event);
    bool on_leave(GdkEventCrossing* event);
    bool on_focus(GdkEventFocus* event);
    bool on_key_press(GdkEventKey* event);
    bool on_popup_menu();
    bool on_query_tooltip(int32_t x, int32_t y, int32_t is_by_key, void* tooltip);

    tile_style_t style_;
    const tile_source_t source_;
    tile_selection_t own_selection_;
    tile_selection_t& selection_;
    std::vector<row_key_t> tiles_;
    std::unordered_set<row_key_t> marked_; // those that are selected

    int32_t width_ = 0;
    int32_t shift_ = 0;             // of the page, once it has room for the tiles that have come
    bool is_cursor_wanted_ = false; // to be seen, likewise
    bool is_pointed_at_ = false;    // by who uses the pointer, and not the keys
    uint32_t hovered_ = nowhere;
    point_t pointer_;
    struct pressed_t {
        row_key_t tile;
        std::optional<tile_button_t> button;
        bool is_second;  // after one on the same tile
        bool is_another; // than that whose button was clicked just before
    };
    std::optional<pressed_t> pressed_;
    std::optional<row_key_t> clicked_; // on its button, by the last click
    bool is_focused_ = false;
    name_search_t search_;
    const std::shared_ptr<char> life_ = std::make_shared<char>(); // a handler may end it

    row_key_t edited_tile_ = 0;
    string_t name_before_;
    std::unique_ptr<entry_t> entry_;

    callable_t<void()> width_changed_;
    callable_t<void(uint32_t)> opened_;
    callable_t<void()> menu_asked_;
    bool is_menu_for_tiles_ = false;
    callable_t<void(uint32_t, point_t)> button_clicked_;
    callable_t<void()> delete_asked_;
    callable_t<void(uint32_t, const string_t&)> edited_;
    callable_t<void()> edit_canceled_;
    callable_t<bool(uint32_t, bool)> turned_;
    callable_t<string_t(const string_t&)> replace_input_;
};

} // namespace app
