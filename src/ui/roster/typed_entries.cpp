#include "ui/roster/typed_entries.h"

#include <algorithm>
#include <optional>

#include "base/containers/string_lists.h"
#include "base/text/views.h"

namespace app {

namespace {

std::vector<string_t> pieces(const string_t& text) {
    string_array_t found;
    if (!text.is_empty())
        string_split(text, found, ';', true);
    std::vector<string_t> result;
    for (const string_t& piece : found)
        result.emplace_back(view_trim(piece));
    return result;
}

template <class Text>
string_t join(const roster_items_t& items, Text&& text) {
    string_t all;
    for (size_t i = 0; i < items.size(); ++i)
        all += (i ? ";" : "") + text(items[i]);
    return all;
}

} // namespace

string_t joined_addresses(const roster_items_t& items) {
    return join(items, [](const roster_item_t& item) { return address_text(item); });
}

string_t joined_names(const roster_items_t& items) {
    return join(items, [](const roster_item_t& item) { return item.name; });
}

typed_entries_t::typed_entries_t(const roster_items_t& given, const string_t& addresses,
                                 const string_t& names) {
    const std::vector<string_t> places = pieces(addresses);
    const std::vector<string_t> typed_names =
        places.size() > 1 ? pieces(names) : std::vector<string_t>{view_trim(names)};
    const bool are_names_given = !given.empty() && names == joined_names(given);
    std::vector<bool> is_used(given.size());
    const auto find_given = [&](size_t place) -> std::optional<size_t> {
        const auto fits = [&](size_t i) { return !is_used[i] && address_text(given[i]) == places[place]; };
        if (place < given.size() && fits(place))
            return place;
        for (size_t i = 0; i < given.size(); ++i)
            if (fits(i))
                return i;
        return std::nullopt;
    };

    std::vector<std::optional<size_t>> origins;
    for (size_t place = 0; place < places.size(); ++place) {
        origins.push_back(places[place].is_empty() ? std::nullopt : find_given(place));
        if (origins.back())
            is_used[*origins.back()] = true;
    }
    for (size_t place = 0; place < places.size(); ++place) {
        if (places[place].is_empty())
            continue;
        roster_item_t item;
        if (origins[place]) {
            item = given[*origins[place]];
        } else {
            const vorlix::endpoint_t address(places[place]);
            if (!address.is_set()) {
                wrong = places[place];
                return;
            }
            item = item_for(address);
            item.name = places[place];
            if (places.size() == given.size() && !is_used[place]) { // this one has another address now
                item.item_id = given[place].item_id;
                item.name = given[place].name;
                item.extra = given[place].extra;
            }
        }
        if (!are_names_given)
            item.name = place < typed_names.size() ? typed_names[place] : places[place];
        items.push_back(std::move(item));
    }
}

} // namespace app
