#pragma once

#include "ui/toolkit/tile_view.h"

namespace app {

struct tree_node_t {
    row_key_t key;
    string_t text;
    string_t detail = {}; // beside it, in grey: how many there are, for instance
    std::vector<tree_node_t> children = {};
};

// A tree of tags. Like a tile_view_t, it stands in a scroll_area().
//
//   tree_view_t tags_;
//   tags_.show({{.key = key_of_name("work"), .text = "work", .detail = "12", .children = {...}}});
//
// After each change the owner shows the tree anew. What is selected and open stays so.
class tree_view_t : public column_t, public has_cursor_t {
public:
    tree_view_t();

    void show(std::vector<tree_node_t> roots);
    // Only those that fit, and what lies above them, all open; without a call, all nodes, open as they were
    // before.
    void narrow(callable_t<bool(const tree_node_t& node)> fits);
    void open_all(bool on);

    std::vector<row_key_t> selected() const; // from top to bottom, also those in a closed node
    void select(row_key_t key);              // and no other, and shows it
    void deselect(row_key_t key) { rows_.deselect(key); }
    void deselect_all() { selection_.clear(); }
    std::optional<row_key_t> at_cursor() const; // which a menu is for
    void grab_focus() override { rows_.grab_focus(); }
    rect_t cursor_place() const override { return rows_.cursor_place(); }

    void on_select(callable_t<void()> selected) { selection_.on_change(std::move(selected)); }
    void on_menu(callable_t<void()> asked) { rows_.on_tile_menu(std::move(asked)); }
    void on_delete(callable_t<void()> asked) { rows_.on_delete(std::move(asked)); }

private:
    struct shown_t {
        const tree_node_t* node;
        uint32_t level;
        std::optional<bool> is_open; // where it has others below it
    };
    bool is_open(row_key_t key) const { return fits_ ? !closed_.contains(key) : open_.contains(key); }
    bool add_rows(const std::vector<tree_node_t>& nodes, uint32_t level, bool is_hidden);
    void refresh();
    void turn(uint32_t row);
    bool turn_by_key(uint32_t row, bool is_right);
    void paint(cell_painter_t& to, const tile_look_t& look) const;
    bool is_expander(uint32_t row, point_t at) const;

    std::vector<tree_node_t> roots_;
    std::vector<shown_t> shown_;
    std::unordered_set<row_key_t> hidden_;
    std::unordered_set<row_key_t> open_;
    std::unordered_set<row_key_t> closed_; // by the user while the tree is narrowed
    callable_t<bool(const tree_node_t&)> fits_;
    tile_selection_t selection_;
    tile_view_t rows_;
};

} // namespace app
