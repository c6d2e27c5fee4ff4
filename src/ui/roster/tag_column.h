#pragma once

#include <map>
#include <optional>

#include "roster/tag_tree.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/tree_view.h"

namespace app {

// The tags of an address book, from which the user chooses those whose entries he wants to see:
//
//   Tags 12
//   [ find a tag      ]
//   + office 4
//   - customers 8
//       north 3
class tag_column_t : public column_t {
public:
    struct calls_t {
        callable_t<void()> chosen; // others are selected
        // The field had found the one that is chosen, and is empty now.
        callable_t<void()> found;
        callable_t<void(const string_t& tag)> rename;
        callable_t<void(const string_t& tag)> remove; // with those below it
    };
    explicit tag_column_t(calls_t calls);

    void show(const tag_node_t& root);
    const std::vector<string_t>& chosen() const { return chosen_; } // in the order in which they were
    void deselect(const string_t& tag);
    void reset();

private:
    std::vector<tree_node_t> nodes_of(const tag_node_t& parent);
    bool fits(const string_t& name) const;
    void on_find();
    void on_select();
    void show_count();
    string_t clicked() const; // "" once it has gone

    const calls_t calls_;
    struct known_t {
        string_t name;
        bool is_tag; // else it's only a folder with some
    };
    std::map<row_key_t, known_t> known_;
    std::vector<string_t> chosen_;
    string_t found_;                   // by the field, in lower case
    std::optional<row_key_t> clicked_; // what the menu is about, wherever the cursor is since
    bool is_quiet_ = false;
    label_t count_{"0", {.font = "DejaVu Sans 16", .color = rgb(204, 204, 204)}};
    entry_t find_;
    menu_t menu_;
    tree_view_t tree_;
};

} // namespace app
