#pragma once

#include <memory>
#include <optional>

#include "base/threads/msg_port.h"
#include "config/setting.h"
#include "roster/contact_lists.h"

namespace app {

// Whom this user calls: the computers of his recent calls, and his favourites. All of his windows have the
// same, and may change them at the same moment.
//
//   contacts_t contacts(settings, ui, [this] { show(contacts_.recent()); });
//   contacts.note_call("office@kl", 123456789);
//
// All of it belongs to the thread of the windows. A change holds at once, and is told later.
class contacts_t {
public:
    // `changed` comes on that thread, for other processes' changes, too.
    contacts_t(config_store_t& settings, dispatcher_t& ui, callable_t<void()> changed = {});
    ~contacts_t();

    // Each the newest first. A reference holds until the next change, or its news.
    const roster_items_t& recent() const { return known().lists.recent; }
    const roster_items_t& favorites() const { return known().lists.favorites; }
    // Those of either list whose ID, alias, address or name holds the text, in letters of either case: each
    // once, the favourites first.
    roster_items_t search(char_view_t text, size_t most = SIZE_MAX) const; // the first ones
    std::optional<roster_item_t> find(char_view_t address) const;          // as typed
    roster_item_t item_of(char_view_t address) const;                      // that one, or a new one
    bool is_favorite(const roster_item_t& item) const { return known().favorites_index.contains(item); }

    void note_call(char_view_t address, uint32_t id = 0); // the ID for an alias, if the relay vouches for it
    bool has_favorites() const { return has_favorites_.get(); } // the user may have some
    void set_favorite(const roster_items_t& items, bool on);
    void rename(const roster_item_t& item, const string_t& name); // "" takes the name away
    void remove_recent(const roster_items_t& items);

private:
    using change_t = callable_t<void(contact_lists_t&)>;
    struct known_t {
        known_t(char_view_t recent, char_view_t favorites, bool has_favorites);

        contact_lists_t lists;
        roster_index_t favorites_index;
        std::vector<const roster_item_t*> all; // of both lists, each once
    };

    const known_t& known() const;
    void change(const change_t& change);
    bool load(); // false where nothing is new

    config_store_t& settings_;
    const callable_t<void()> changed_;
    setting_t<bool> has_recent_, has_favorites_;

    string_t recent_text_, favorites_text_;
    mutable std::unique_ptr<const known_t> known_; // of these texts; made when it is first needed
    mutable std::vector<string_t> searched_;       // all, in lower case; made by the first search

    msg_port_t port_;
    std::optional<config_observer_t> observer_;
};

} // namespace app
