#pragma once

#include "roster/contact_lists.h"

namespace app {

// Several computers in two fields, each with its place in both:
//
//   123456789;office@kl
//   Anna;Berta
string_t joined_addresses(const roster_items_t& items);
string_t joined_names(const roster_items_t& items);

// What the user has made of them. Those whose address is still there stay as they were given, with their IDs;
// only what he has changed is read anew. Without a name, a computer is called by its address.
struct typed_entries_t {
    typed_entries_t(const roster_items_t& given, const string_t& addresses, const string_t& names);

    roster_items_t items; // one that was in a book has its number there
    string_t wrong;       // the first that is no address
};

} // namespace app
