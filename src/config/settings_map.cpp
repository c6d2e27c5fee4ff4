#include "config/settings_map.h"

#include <algorithm>

#include "base/bytes/encodings.h"
#include "base/containers/hash_table.h"

namespace base {

namespace {

template <class Entries>
auto find(Entries& entries, char_view_t name) {
    return std::find_if(
        entries.begin(), entries.end(), [&](const auto& entry) { return entry.name == name; });
}

// Whether the entry reads back as it is.
bool can_hold(char_view_t name, char_view_t value) {
    return settings_text_is_valid(name) && value.find(';') == value.npos;
}

} // namespace

settings_map_t::settings_map_t(config_store_t& store, layer_id_t layer, string_t key,
                               callable_t<void()> observer, bool is_hexadecimal)
    : store_(store), layer_(layer), format_{is_hexadecimal},
      text_(store, layer, std::move(key), std::move(observer)) {}

settings_map_t::entries_t settings_map_t::entries() const {
    return format_.parse(text_.get());
}

settings_map_t::entries_t settings_map_t::format_t::parse(const string_t& text) const {
    string_array_t pieces;
    string_split(is_hexadecimal ? string_t(text_of(blob_from_hex(text))) : text, pieces, ';', false);

    entries_t entries;
    hash_table_t<char_view_t, uint32_t> places; // by their names, which are in the pieces
    for (const string_t& piece : pieces) {
        const uint32_t colon = piece.find(":");
        if (colon == 0 || colon == string_t::not_found)
            continue;
        const char_view_t name = piece.view().substr(0, colon);
        const string_t value = piece.substr(colon + 1);
        if (const auto [known, is_new] = places.try_emplace(name, entries.count()); is_new)
            entries.push({name, value});
        else
            entries.at(known->second).value = value;
    }
    return entries;
}

std::optional<string_t> settings_map_t::get(char_view_t name) const {
    const entries_t all = entries();
    const auto found = find(all, name);
    return found == all.end() ? std::nullopt : std::optional(found->value);
}

bool settings_map_t::set(char_view_t name, char_view_t value) {
    if (!can_hold(name, value))
        return false;
    return change([entry = config_entry_t{name, value}](entries_t& all) {
        if (const auto known = find(all, entry.name); known != all.end())
            known->value = entry.value;
        else
            all.push(entry);
        return true;
    });
}

bool settings_map_t::rename(char_view_t name, char_view_t new_name) {
    if (!can_hold(new_name, {}))
        return false;
    return change([from = string_t(name), to = string_t(new_name)](entries_t& all) {
        const auto found = find(all, from);
        if (found == all.end() || find(all, to) != all.end())
            return false;
        found->name = to;
        return true;
    });
}

bool settings_map_t::remove(char_view_t name) {
    return change([name = string_t(name)](entries_t& all) {
        const auto found = find(all, name);
        if (found == all.end())
            return false;
        all.erase(static_cast<uint32_t>(found - all.begin()));
        return true;
    });
}

std::optional<string_t> settings_map_t::take(char_view_t name) {
    const std::optional<string_t> value = get(name);
    return remove(name) ? value : std::nullopt;
}

bool settings_map_t::adopt(const entries_t& entries) {
    for (const config_entry_t& entry : entries) {
        if (!can_hold(entry.name, entry.value))
            return false;
    }
    return text_.set(format_.to_text(entries));
}

string_t settings_map_t::format_t::to_text(const entries_t& entries) const {
    string_t text;
    for (const config_entry_t& entry : entries)
        text.append_separated(string_format("%S:%S", entry.name, entry.value), ";");
    return is_hexadecimal ? blob_to_hex(blob_t(bytes_of(text))) : text;
}

bool settings_map_t::change(callable_t<bool(entries_t&)> edit) {
    // The edit may run when this object is gone: it takes a copy of what it uses. A layer without the key
    // begins with what a lower one holds.
    const auto edit_text = [edit = std::move(edit), format = format_, inherited = text_.get()](
                               const std::optional<string_t>& text) {
        entries_t all = format.parse(text.value_or(inherited));
        return edit(all) ? std::optional(format.to_text(all)) : std::nullopt;
    };
    return store_.change(layer_, text_.key(), edit_text);
}

bool settings_text_is_valid(char_view_t text) {
    return !text.empty() && text.find_first_of(":;") == text.npos;
}

} // namespace base
