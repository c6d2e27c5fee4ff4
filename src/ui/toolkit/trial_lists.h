/*
 * Builds three sample pages from generated data: a sorted list of files, computers in two tile
 * views, and a tree of tags with a filter. The first two keep their records in a vector, give the
 * views only keys, and look up a record by row or tile number when a view calls back. After a
 * change to the records show() has to run, since it brings keys and numbers back in line. The tags
 * page hands its tree over once and then reacts to the filter and the selection.
 */
#pragma once

#include <algorithm>
#include <map>
#include <random>

#include "base/text/format.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/long_list.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/tree_view.h"
#include "ui/toolkit/wrap_box.h"

// Pages with many rows, tiles and tags, as windows write them. For tests and the widget gallery only.
namespace app {

// A folder: sorted by any column, with a menu, and names that can be changed.
class trial_files_t : public column_t {
public:
    struct file_t {
        uint64_t id;
        string_t name;
        uint64_t size;
    };

    // The fixed seed makes the same files in each run, so a test can count on them.
    explicit trial_files_t(uint32_t count = 100000) : column_t(layout_t{.spacing = 5}) {
        std::mt19937 random(1);
        // The number at the end keeps names apart even where both letters agree: file 42 ends in
        // "00042.txt". It is also the id, which stays with the file when sorting moves it.
        for (uint32_t i = 0; i < count; ++i)
            files.push_back(
                {i, string_format("%c%c%05u.txt", 'a' + random() % 26, 'a' + random() % 26, i), random()});
        add(grow(list), state_);
        // A second click on the same title turns the order round, and another title starts
        // ascending. The direction is worked out first, as it needs the old order_: with column 0
        // ascending, a click on 0 gives descending, and one on 1 then gives ascending.
        list.on_title([this](uint32_t column) {
            is_descending_ = column == order_ && !is_descending_;
            order_ = column;
            show();
        });
        list.on_select([this] { tell(); });
        list.on_menu([this] { menu_.show_for(list); });
        list.on_delete([this] { remove(); });
        // The row counts in the order last shown. A new name may belong elsewhere, so show() sorts
        // again.
        list.on_edit([this](uint32_t row, const string_t& name) {
            files[row].name = name;
            show();
        });
        show();
    }

    // Sorts the files themselves, not a list of indexes, so that row n of the list is files[n].
    // The texts, the edits and remove() all rely on that.
    void show() {
        const auto is_before = [this](const file_t& a, const file_t& b) {
            return order_ ? a.size < b.size : a.name < b.name;
        };
        // Descending swaps the two files rather than negating the answer. Negated, two files of
        // equal size would each come before the other, which a sort doesn't allow. Being stable,
        // it leaves equal files in the order they had.
        std::ranges::stable_sort(files, [&](const file_t& a, const file_t& b) {
            return is_descending_ ? is_before(b, a) : is_before(a, b);
        });
        // Keys are ids and not row numbers, because a row number means another file after sorting.
        std::vector<row_key_t> keys;
        for (const file_t& file : files)
            keys.push_back(file.id);
        list.show(std::move(keys));
        list.show_order(order_, is_descending_);
        tell();
    }

    std::vector<file_t> files;
    // Counts how often the list asked for the text of a cell, over all columns.
    uint32_t asked = 0; // for texts
    long_list_t list{{.columns = {{.title = "Name", .grows = true},
                                  {.title = "Size", .is_number = true, .widest = "9 999 999 999"}},
                      .has_titles = true,
                      .selects_many = true,
                      .size = {-1, 300}},
                     {.text =
                          [this](uint32_t row, uint32_t column) {
                              ++asked;
                              return column ? string_format("%llu",
                                                            static_cast<unsigned long long>(files[row].size))
                                            : files[row].name;
                          },
                      .is_editable = [this](uint32_t row) { return !files[row].name.starts_with("z"); }}};

private:
    // Has to run after a change of the files as well as of the selection, since the text holds
    // both numbers.
    void tell() {
        state_.set_text(string_format("%u files, %u selected",
                                      static_cast<uint32_t>(files.size()),
                                      static_cast<uint32_t>(list.selected().size())));
    }
    // Serves both the Delete key and the menu. The rows are fetched before anything is erased,
    // while they still match the files.
    void remove() {
        const std::vector<uint32_t> rows = list.selected();
        uint32_t row = 0;
        // Counts the files as it passes them and drops those whose number is among the rows: with
        // rows 1 and 3 of four files, the first and third stay. The search needs the rows in
        // ascending order. The counter is captured by reference, so it goes on counting even if
        // the algorithm copies the function.
        std::erase_if(files, [&](const file_t&) { return std::ranges::binary_search(rows, row++); });
        show();
    }

    // The column sorted by: 0 is the name, anything else the size.
    uint32_t order_ = 0;
    bool is_descending_ = false;
    label_t state_;
    menu_t menu_{{{.text = "Remove", .drawing = {"cross"}, .chosen = {this, &trial_files_t::remove}}}};
};

// Computers in two groups with one selection, as big tiles, rows or small tiles.
class trial_tiles_t : public column_t {
public:
    struct computer_t {
        uint64_t id;
        string_t name;
        bool is_favorite;
    };
    // set_look() uses these as indexes into its sizes, so the order here and there must agree.
    enum class look_t { big, rows, small };

    // One computer in a thousand starts as a favorite: "Computer 4", "Computer 1004" and so on,
    // ten of the usual 10000.
    explicit trial_tiles_t(uint32_t count = 10000) : column_t(layout_t{.spacing = 10}) {
        for (uint32_t i = 0; i < count; ++i)
            computers.push_back({i, string_format("Computer %u", i + 1), i % 1000 == 3});
        add(row({.spacing = 5},
                button("Big", [this] { set_look(look_t::big); }),
                button("Rows", [this] { set_look(look_t::rows); }),
                button("Small", [this] { set_look(look_t::small); }),
                filler(),
                state_),
            label("Favorites", heading),
            favorites,
            label("All", heading),
            all);
        selection.on_change([this] { tell(); });
        // Both views get the same handlers. Each captures its view, because a tile number means
        // something only together with the view it came from.
        for (tile_view_t* const view : {&favorites, &all}) {
            view->on_open([this, view](uint32_t tile) { state_.set_text("Opened " + at(*view, tile).name); });
            view->on_menu([this, view] { menu_.show_for(*view); });
            // A click on the star. Both views are shown again, since the favorites gain or lose a
            // tile and the numbers of those after it shift.
            view->on_button([this, view](uint32_t tile, point_t) {
                at(*view, tile).is_favorite = !at(*view, tile).is_favorite;
                show();
            });
            view->on_edit([this, view](uint32_t tile, const string_t& name) {
                at(*view, tile).name = name;
                show();
            });
        }
        show();
    }

    // Fills favorite_indexes_ and the favorites' keys side by side, so that entry n of both
    // belongs to tile n. A favorite stands in both views under the same key.
    void show() {
        favorite_indexes_.clear();
        std::vector<row_key_t> favorite_keys;
        std::vector<row_key_t> keys;
        for (const computer_t& computer : computers) {
            if (computer.is_favorite) {
                // The distance from the start of the vector is the index. This works only because
                // the loop takes each computer by reference; a copy would have an unrelated
                // address.
                favorite_indexes_.push_back(static_cast<uint32_t>(&computer - computers.data()));
                favorite_keys.push_back(computer.id);
            }
            keys.push_back(computer.id);
        }
        favorites.show(std::move(favorite_keys));
        all.show(std::move(keys));
        tell();
    }
    void set_look(look_t look) {
        // Set before the styles, because the places of star and name depend on it and a view may
        // ask for them as soon as its tiles change.
        look_ = look;
        constexpr extent_t sizes[] = {{220, 170}, {-1, 32}, {220, 44}};
        for (tile_view_t* const view : {&favorites, &all})
            view->set_style({.size = sizes[static_cast<int>(look)], .spacing = look == look_t::rows ? 0 : 8});
    }
    string_t state() const { return state_.text(); }

    std::vector<computer_t> computers;
    uint32_t painted = 0;
    tile_selection_t selection;

private:
    // Turns a view's tile number into its computer. Tile 1 of the favorites is at first computer
    // 1003, while in the other view the tile number is the index itself. The result is a
    // reference, so handlers change the stored record.
    computer_t& at(const tile_view_t& view, uint32_t tile) {
        return computers[&view == &favorites ? favorite_indexes_[tile] : tile];
    }
    // Runs while the view it is given is still being built, so it only keeps the view's address
    // and reads nothing from it. The functions also hold this, so the page must stay where it was
    // made.
    tile_source_t source(tile_view_t& view) {
        return {.paint = [this, &view](cell_painter_t& to,
                                       const tile_look_t& look) { paint(to, look, at(view, look.tile)); },
                .name = [this, &view](uint32_t tile) { return at(view, tile).name; },
                .spoken =
                    [this, &view](uint32_t tile) {
                        // The star is only a picture, so its meaning is put into words here.
                        return at(view, tile).name + (at(view, tile).is_favorite ? ", favorite" : "");
                    },
                .name_place =
                    [this](extent_t size) {
                        // Follows where paint() writes the name. A big tile of 220 by 170 gives 5,
                        // 137, 215, 167: the strip below the picture. Otherwise it begins right of
                        // the icon.
                        return look_ == look_t::big
                                   ? rect_t(5, size.height - 33, size.width - 5, size.height - 3)
                                   : rect_t(46, 0, size.width - 30, size.height);
                    },
                .tooltip = [this, &view](uint32_t tile, point_t) { return "ID " + at(view, tile).name; },
                .button_at = [this](uint32_t,
                                    point_t place) { return only_button(star().contains_point(place)); }};
    }
    // Used for clicks as well as for the highlight in paint(), so that the star lights up exactly
    // where it can be clicked.
    rect_t star() const { return look_ == look_t::big ? rect_t(190, 8, 212, 30) : rect_t(4, 4, 28, 28); }

    // Paints from back to front: ground, frame, the blue field of a big tile, icon, star, name.
    // The field starts one pixel inside, which leaves the frame visible.
    void paint(cell_painter_t& to, const tile_look_t& look, const computer_t& computer) {
        ++painted;
        const extent_t size = to.size();
        const rect_t whole(size);
        const bool is_big = look_ == look_t::big;
        to.fill(whole, look.is_selected ? rgb(204, 208, 196) : white);
        to.frame(whole, frame_grey);
        if (is_big)
            to.fill({1, 1, size.width - 1, size.height - 36}, rgb(95, 120, 150));
        // In a big tile 78 centres the 64 pixels of the icon in a width of 220.
        to.draw({is_big ? "monitor" : "monitor_check", is_big ? 64 : 16, is_big ? white : accept_green},
                is_big ? point_t{78, 34} : point_t{30, (size.height - 16) / 2});
        // The pointer may be absent, and is tested before its value is read.
        const bool is_hot = look.pointer && star().contains_point(*look.pointer);
        to.draw({computer.is_favorite ? "star_filled" : "star",
                 16,
                 is_hot   ? warning_amber
                 : is_big ? white
                          : dark_grey},
                {star().left + 3, is_big ? star().top + 3 : (size.height - 16) / 2});
        to.write(computer.name,
                 is_big ? rect_t(10, size.height - 35, size.width - 10, size.height)
                        : rect_t(52, 0, size.width - 5, size.height),
                 {.font = is_big ? "DejaVu Sans 12" : "DejaVu Sans 10"});
    }
    void tell() {
        state_.set_text(string_format(
            "%u selected", static_cast<uint32_t>(favorites.selected().size() + all.selected().size())));
    }

    look_t look_ = look_t::big;
    std::vector<uint32_t> favorite_indexes_;
    label_t state_;
    menu_t menu_{{{.text = "Nothing", .chosen = [] {}}}};

public:
    // Both views hold a pointer to the selection. Declared after it, they are built later and
    // destroyed earlier, so the pointer holds for as long as they live.
    tile_view_t favorites{{.spacing = 8}, source(favorites), &selection};
    tile_view_t all{{.spacing = 8}, source(all), &selection};
};

// Tags: a tree of them, those that are chosen, and a text that narrows the tree.
class trial_tags_t : public row_t {
public:
    trial_tags_t() : row_t(layout_t{.spacing = 15, .size = {-1, 300}}) {
        add(column({.spacing = 5, .size = {260, -1}}, filter, grow(scroll_area(tree))), grow(chosen));
        // Makes three tags with three below each and two below each of those, 30 in all. The same
        // texts recur in every branch, so keys come from the whole path: "work/north" and
        // "home/north" differ though both read "north".
        for (const char* top : {"work", "home", "customers"}) {
            tree_node_t node = {.key = key_of_name(top), .text = top, .detail = "12"};
            for (const char* below : {"north", "south", "a rather long name of a tag that has to be cut"}) {
                const string_t path = string_t(top) + "/" + below;
                tree_node_t child = {.key = key_of_name(path), .text = below, .detail = "4"};
                child.children = {{.key = key_of_name(path + "/old"), .text = "old"},
                                  {.key = key_of_name(path + "/new"), .text = "new"}};
                node.children.push_back(std::move(child));
            }
            tags_.push_back(std::move(node));
        }
        // The tree takes a copy. The page keeps its own for find().
        tree.show(tags_);
        tree.on_select([this] { show_chosen(); });
        filter.on_change([this] {
            const string_t text = filter.text();
            // An empty function lifts the filter. Otherwise the text is captured by value, since
            // the tree keeps the function after this handler has returned. Only a node's own text
            // is compared, not its path.
            text.is_empty() ? tree.narrow({}) : tree.narrow([text](const tree_node_t& node) {
                return node.text.find(text) != string_t::not_found;
            });
        });
    }

    static std::unique_ptr<widget_t> tag(const string_t& text, callable_t<void()> removed = {}) {
        return row({.border = 3, .panel = {.background = rgb(216, 216, 216), .frame = line_grey}},
                   gap({6, -1}),
                   label(text),
                   gap({6, -1}),
                   link_area(image({"cross", 12}), std::move(removed)));
    }

    entry_t filter{{.hint = "Search", .can_be_cleared = true}};
    tree_view_t tree;
    wrap_box_t chosen;

private:
    // Builds all tags anew from the selection, so nothing has to be tracked between two changes.
    // They stand in the order of the tree.
    void show_chosen() {
        chosen.clear();
        for (const row_key_t key : tree.selected())
            chosen.add(tag(find(tags_, key)));
    }
    // Searches each node and then what is below it before going on to the next. An empty text
    // means not found, so a tag to be found needs a text.
    static string_t find(const std::vector<tree_node_t>& nodes, row_key_t key) {
        for (const tree_node_t& node : nodes) {
            if (node.key == key)
                return node.text;
            if (const string_t below = find(node.children, key); !below.is_empty())
                return below;
        }
        return {};
    }

    std::vector<tree_node_t> tags_;
};

} // namespace app
