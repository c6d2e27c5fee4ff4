#pragma once

#include "config/setting.h"

namespace base {

// Pairs of names and values that share one setting, such as a choice for each peer:
//
//   kl.session.viewmode=1234567:2;7654321:1
//
// Names are unique and keep their order. The whole text can be stored as hexadecimal digits.
//
// Every call sees what the setting holds at that moment. A change is made to what the file holds, under its
// lock, so nothing that another process adds gets lost. It returns false where it changes nothing: because of
// the names that are there, or because the setting's text can't hold the new name or value.
class settings_map_t {
public:
    using entries_t = array_t<config_entry_t>;

    settings_map_t(config_store_t& store, layer_id_t layer, string_t key,
                   callable_t<void()> observer = nullptr, bool is_hexadecimal = false);

    entries_t entries() const;
    uint32_t count() const { return entries().count(); }
    std::optional<string_t> get(char_view_t name) const;
    bool contains(char_view_t name) const { return get(name).has_value(); }

    bool set(char_view_t name, char_view_t value); // a new name goes to the end
    bool rename(char_view_t name, char_view_t new_name);
    bool remove(char_view_t name);
    std::optional<string_t> take(char_view_t name); // removes it and returns its value
    bool adopt(const entries_t& entries);           // in place of all that are there
    void clear() { adopt({}); }

private:
    struct format_t {
        bool is_hexadecimal;
        entries_t parse(const string_t& text) const;
        string_t to_text(const entries_t& entries) const;
    };
    bool change(callable_t<bool(entries_t&)> edit); // which says whether there is something to change

    config_store_t& store_;
    const layer_id_t layer_;
    const format_t format_;
    setting_t<string_t> text_;
};

// What users check before they store a name or a value: it isn't empty and holds no separator.
bool settings_text_is_valid(char_view_t text);

} // namespace base
