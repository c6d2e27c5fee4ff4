#include "config/settings_map.h"

#include <algorithm>

#include "base/bytes/encodings.h"

namespace base {

namespace {

template <class Entries>
auto find(Entries& entries, char_view_t name) {
    return std::find_if(
        entries.begin(), entries.end(), [&](const auto& entry) { return entry.name == name; });
}

} // namespace

settings_map_t::settings_map_t(config_store_t& store, layer_id_t layer, string_t key,
                               callable_t<void()> observer, bool is_hexadecimal)
    : store_(store), layer_(layer), is_hexadecimal_(is_hexadecimal),
      text_(store, layer, std::move(key), std::move(observer)) {}

settings_map_t::entries_t settings_map_t::entries() const {
    string_t text = text_.get();
    if (is_hexadecimal_)
        text = text_of(blob_from_hex(text));
    string_array_t pieces;
    string_split(text, pieces, ';', false);

    entries_t entries;
    for (const string_t& piece : pieces) {
        const uint32_t colon = piece.find(":");
        if (colon == 0 || colon == string_t::not_found)
            continue;
        const string_t name = piece.substr(0, colon);
        const string_t value = piece.substr(colon + 1);
        if (const auto known = find(entries, name); known != entries.end())
            known->value = value;
        else
            entries.push({name, value});
    }
    return entries;
}

std::optional<string_t> settings_map_t::get(char_view_t name) const {
    const entries_t all = entries();
    const auto found = find(all, name);
    return found == all.end() ? std::nullopt : std::optional(found->value);
}

bool settings_map_t::set(char_view_t name, char_view_t value) {
    entries_t all = latest_entries();
    if (const auto known = find(all, name); known != all.end())
        known->value = value;
    else
        all.push({name, value});
    return adopt(all);
}

bool settings_map_t::rename(char_view_t name, char_view_t new_name) {
    entries_t all = latest_entries();
    const auto found = find(all, name);
    if (found == all.end() || find(all, new_name) != all.end())
        return false;
    found->name = new_name;
    return adopt(all);
}

bool settings_map_t::remove(char_view_t name) {
    return take(name).has_value();
}

std::optional<string_t> settings_map_t::take(char_view_t name) {
    entries_t all = latest_entries();
    const auto found = find(all, name);
    if (found == all.end())
        return {};
    const string_t value = found->value;
    all.erase(static_cast<uint32_t>(found - all.begin()));
    adopt(all);
    return value;
}

bool settings_map_t::adopt(const entries_t& entries) {
    string_t text;
    for (const config_entry_t& entry : entries) {
        if (!settings_text_is_valid(entry.name) || entry.value.find(";") != string_t::not_found)
            return false;
        text.append_separated(string_format("%S:%S", entry.name, entry.value), ";");
    }
    return text_.set(is_hexadecimal_ ? blob_to_hex(blob_t(bytes_of(text))) : text);
}

settings_map_t::entries_t settings_map_t::latest_entries() {
    store_.reload(layer_);
    return entries();
}

bool settings_text_is_valid(char_view_t text) {
    return !text.empty() && text.find_first_of(":;") == text.npos;
}

} // namespace base
