#pragma once

#include <map>

#include "ui/roster/entry_face.h"

namespace app {

// Computers as tiles or rows, with their pictures, and whether they are online, which it asks for itself:
//
//   entries_view_t recent_{entry_place_t::contacts, actions_};
//   recent_.show(contacts_.recent(), 0);                         0 big tiles, 1 rows, 2 small tiles
//
// After each change the owner shows them anew. What is selected stays so, and so do the place on the page and
// a name half typed. It stands in a scroll_area(), as a tile_view_t does.
class entries_view_t : public column_t {
public:
    entries_view_t(entry_place_t place, entry_actions_t& actions);
    ~entries_view_t() override;

    void show(std::vector<shown_entry_t> entries, uint32_t look);
    void show(const roster_items_t& items, uint32_t look);
    uint32_t count() const { return tiles_.count(); }

    // A double click or Return; in suggestions, a click. Without it, the computer is called.
    void on_open(callable_t<void(const roster_item_t&)> opened) { opened_ = std::move(opened); }

    // At most so many lines, until the user wants all (0).
    void limit_lines(uint32_t most);
    bool has_more() const { return count() < entries_.size(); }              // than it shows
    void on_more(callable_t<void()> changed) { more_ = std::move(changed); } // has_more(), with the width

    roster_items_t selected() const;
    void select(uint32_t index) { tiles_.select(index); } // and no other, and shows it
    void edit(const roster_item_t& item, const std::optional<string_t>& text = {}); // its name
    // In an address book, what is selected stays so where others' changes move it to another page. Not so
    // what the user himself takes away, or after he has turned the page.
    void forget(const roster_items_t& items);
    void leave_book(); // another one is to show, which may have the same numbers
    void go_to_start();
    void grab_focus() override { tiles_.grab_focus(); }
    entry_place_t place() const { return place_; }
    presence_t state(const roster_item_t& item) const;
    const entry_face_t& face() const { return face_; }

private:
    friend class entry_actions_t;
    struct entry_row_t {
        row_key_t key;
        shown_entry_t shown;
        bool is_gone = false; // but its name is still being written
    };
    struct picture_file_t {
        picture_t picture;
        string_t path = {};
        int64_t time = 0;
        uint64_t checked_ms = 0; // 0: not since the last change
    };

    void refresh();
    void watch_states();
    entry_face_t::content_t content(uint32_t tile);
    const picture_t& picture(const entry_row_t& row);
    string_t name(uint32_t tile) const;
    string_t spoken(uint32_t tile) const;
    string_t tooltip(uint32_t tile, point_t at) const;
    std::optional<tile_button_t> button_at(uint32_t tile, point_t at) const;
    tile_source_t source();

    void open(uint32_t tile);
    void click(uint32_t tile, point_t at);
    void rename(uint32_t tile, const string_t& name);
    void send_name(const entry_row_t& row, const string_t& name);

    const entry_place_t place_;
    entry_actions_t& actions_;
    entry_face_t face_;
    std::vector<const entry_action_t*> buttons_; // of a row
    std::vector<entry_row_t> entries_;           // all; the first of them show
    std::vector<entry_row_t> absent_;            // selected, and on another page now
    std::unordered_set<row_key_t> gone_;         // which the user has taken away
    uint32_t most_lines_ = 0;
    bool had_more_ = false;

    std::vector<uint32_t> watched_;
    online_states_t::found_t states_;
    std::map<row_key_t, picture_file_t> pictures_;
    std::map<row_key_t, string_t> drafts_; // names on their way to the relay
    callable_t<void(const roster_item_t&)> opened_;
    callable_t<void()> more_;
    tile_view_t tiles_;
    std::unique_ptr<online_states_t::watch_t> watch_;
};

} // namespace app
