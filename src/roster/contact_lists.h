#pragma once

#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/containers/hash_table.h"
#include "roster/items.h"

namespace app {

using roster_items_t = std::vector<roster_item_t>;

// Finds the same computer among many without comparing each.
class roster_index_t {
public:
    roster_index_t() = default;
    explicit roster_index_t(const roster_items_t& items);
    bool add(const roster_item_t& item); // false where it is there already
    bool contains(const roster_item_t& item) const;

private:
    std::unordered_set<uint32_t> ids_;
    std::unordered_multimap<string_t, roster_item_t, key_hash_t, std::equal_to<>> by_text_;
};

// The calls and favourites of a user, the newest first, and how user.conf holds them:
//
//   123456789,123456789,Office,fav;192.168.1.20,,,
//
// is the text of two recent calls. Each has the address, the ID, the name, and whether it is a favourite. The
// favourites have a text of their own, too. In names, "%2C" and "%3B" stand for "," and ";", and "%25" for a
// "%" that would read like one of the three.
struct contact_lists_t {
    roster_items_t recent, favorites;

    contact_lists_t(char_view_t recent_text, char_view_t favorites_text);
    string_t recent_text() const;
    string_t favorites_text() const;
};

} // namespace app
