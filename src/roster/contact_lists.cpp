/*
 * Turns the two texts of a user's contacts into lists and back, and finds duplicates among them.
 * read_entries cuts a text at ';' and ',' before it unescapes address and name, and write_entry
 * does the reverse. Of several entries for one computer, the lists keep the first. Favourites come
 * from the marks in the recent text, then from their own text; recent_text() derives the marks
 * anew from favorites, so a change there reaches both texts.
 */
#include "roster/contact_lists.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/text/parse.h"

namespace app {

using vorlix::endpoint_kind_t;
using vorlix::endpoint_t;

namespace {

constexpr char_view_t favorite_mark = "fav";

struct escape_t {
    char character;
    char_view_t text;
};
// append_escaped picks these by position, so their order must stay.
constexpr escape_t escapes[] = {{',', "%2C"}, {';', "%3B"}, {'%', "%25"}};

const escape_t* escape_at(char_view_t text) {
    for (const escape_t& escape : escapes) {
        if (text.starts_with(escape.text))
            return &escape;
    }
    return nullptr;
}

void append_escaped(string_t& out, char_view_t text) {
    for (size_t i = 0; i < text.size(); ++i) {
        // A '%' is escaped only where it begins one of the three: "50% off" stays, "%2C" becomes
        // "%252C".
        if (text[i] == ',' || text[i] == ';' || (text[i] == '%' && escape_at(text.substr(i))))
            out.append(escapes[text[i] == ',' ? 0 : text[i] == ';' ? 1 : 2].text);
        else
            out.append(text[i]);
    }
}

string_t unescape(char_view_t text) {
    if (text.find('%') == text.npos)
        return text;
    string_t out;
    // One pass, so a decoded '%' isn't read again: "%252C" gives "%" and then "2C", thus "%2C".
    for (size_t i = 0; i < text.size(); ++i) {
        const escape_t* const escape = text[i] == '%' ? escape_at(text.substr(i)) : nullptr;
        out.append(escape ? escape->character : text[i]);
        i += escape ? escape->text.size() - 1 : 0;
    }
    return out;
}

char_view_t take_until(char_view_t& text, char end) {
    // Without the end character, all that is left is the part and text becomes empty. Otherwise
    // the character is dropped too: "a,b" gives "a" and leaves "b".
    const size_t length = std::min(text.find(end), text.size());
    const char_view_t part = text.substr(0, length);
    text.remove_prefix(std::min(length + 1, text.size()));
    return part;
}

// Calls back with each entry, and whether it is marked as a favourite.
template <class Call>
void read_entries(char_view_t text, Call&& call) {
    while (!text.empty()) {
        char_view_t entry = take_until(text, ';');
        // An entry needs address, ID and name, though they may be empty; the mark may be missing.
        // Commas within names are still "%2C" here and don't count.
        if (std::ranges::count(entry, ',') < 2)
            continue;
        const string_t address = unescape(take_until(entry, ','));
        const char_view_t id_text = take_until(entry, ',');
        uint32_t id = 0;
        (void)string_parse_uint32(id_text, id);
        const endpoint_t endpoint(address);
        roster_item_t item = item_for(endpoint, id);
        if (id != 0 && endpoint.is_network()) // only an alias has one; it may come without its group
            item = item_for({endpoint_kind_t::alias, address}, id);
        if (!endpoint.is_set()) // nobody can be called there, but it is the user's
            item.address = address;
        item.name = unescape(take_until(entry, ','));
        if (!address.is_empty())
            call(std::move(item), take_until(entry, ',') == favorite_mark);
    }
}

void write_entry(string_t& text, const roster_item_t& item, bool is_favorite) {
    // Each entry writes at least three commas, so text is empty only before the first one, and no
    // ';' ends the text.
    if (!text.is_empty())
        text.append(';');
    append_escaped(text, address_text(item));
    text.append(',');
    if (item.cid != 0)
        text.append(string_format("%u", item.cid));
    text.append(',');
    append_escaped(text, item.name);
    text.append(',');
    if (is_favorite)
        text.append(favorite_mark);
}

} // namespace

roster_index_t::roster_index_t(const roster_items_t& items) {
    for (const roster_item_t& item : items)
        add(item);
}

bool roster_index_t::add(const roster_item_t& item) {
    // The index stays as it was then, so the first of several entries is the one that counts.
    if (contains(item))
        return false;
    if (item.cid != 0)
        ids_.insert(item.cid);
    for (const string_t* const text : {&item.alias, &item.address}) {
        if (!text->is_empty())
            by_text_.emplace(*text, item);
    }
    return true;
}

bool roster_index_t::contains(const roster_item_t& item) const {
    if (item.cid != 0 && ids_.contains(item.cid))
        return true;
    // Alias and address share one map, so an alias is also looked for among the addresses. Empty
    // texts were never entered and find nothing.
    for (const string_t* const text : {&item.alias, &item.address}) {
        const auto [begin, end] = by_text_.equal_range(*text);
        // An equal text only makes a candidate; is_same decides.
        if (std::any_of(begin, end, [&](const auto& other) { return is_same(item, other.second); }))
            return true;
    }
    return false;
}

contact_lists_t::contact_lists_t(char_view_t recent_text, char_view_t favorites_text) {
    recent.reserve(static_cast<size_t>(std::ranges::count(recent_text, ';')) + 1);
    roster_index_t recent_index, favorites_index;
    read_entries(recent_text, [&](roster_item_t item, bool is_favorite) {
        if (is_favorite && favorites_index.add(item))
            favorites.push_back(item);
        // The favourites have their copy by now, so the item may be moved.
        if (recent_index.add(item))
            recent.push_back(std::move(item));
    });
    read_entries(favorites_text, [&](roster_item_t item, bool) {
        if (favorites_index.add(item))
            return favorites.push_back(std::move(item));
        // Whoever has called it before everybody got it has no name for it.
        const auto known =
            std::ranges::find_if(favorites, [&](const roster_item_t& other) { return is_same(item, other); });
        if (known != favorites.end() && known->name.is_empty())
            known->name = item.name;
    });
}

string_t contact_lists_t::recent_text() const {
    const roster_index_t favorites_index(favorites);
    string_t text;
    for (const roster_item_t& item : recent)
        write_entry(text, item, favorites_index.contains(item));
    return text;
}

string_t contact_lists_t::favorites_text() const {
    string_t text;
    for (const roster_item_t& item : favorites)
        write_entry(text, item, true);
    return text;
}

} // namespace app
