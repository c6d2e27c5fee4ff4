#pragma once

#include <vector>

#include "relay/packets/roster.h"

namespace app {

// The tags of an address book, as folders: "office/attic" lies in "office", which may be a tag itself, too,
// and then stands there twice. Each has its whole name; that of the root is empty.
struct tag_node_t {
    vorlix::roster_tag_t tag = {};
    std::vector<tag_node_t> children = {};
};
tag_node_t make_tag_tree(const base::array_t<vorlix::roster_tag_t>& tags);
// A tag and all below it, the deepest first: whatever fails, none has lost the one that it lies in.
std::vector<base::string_t> tag_branch(const base::array_t<vorlix::roster_tag_t>& tags,
                                       base::char_view_t top);
const tag_node_t* find_tag(const tag_node_t& root, base::char_view_t name); // null where there is none

} // namespace app
