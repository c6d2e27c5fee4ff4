#pragma once

#include "roster/neighbours.h"
#include "ui/roster/entries_view.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/field_popup.h"

namespace app {

// The fields for the address of whom one calls, which all hold the same text. Below the one in which somebody
// writes stand the computers that fit:
//
//   [ off                    ]
//   | Office      office@kl  |     up to ten that he knows, then those nearby
//   | Offsite     123456789  |
//   | Address Book           |
//   | Close Session          |     while there is one
//
// They never open by themselves, and don't get in the way of who writes on: Return calls what is typed,
// unless he has chosen a row by Up or Down. While the text stays as it is, no row moves.
class address_fields_t {
public:
    struct calls_t {
        callable_t<void()> call;                              // whom they name
        callable_t<void(const string_t& address)> call_other; // one of the computers below
        callable_t<void()> close_session;
        callable_t<bool()> has_session;
    };
    address_fields_t(page_frame_t& frame, contacts_t& contacts, dialog_host_t& dialogs, calls_t calls);

    // They open below the second one.
    void add(entry_t& field, const widget_t& group);

    const string_t& take(); // what stands there, to call it: the user has done with it
    void set_text(const string_t& text);
    bool is_being_typed() const; // also while the user is told the rest, or looks for it

private:
    void on_neighbours();
    void on_typed(const entry_t& field);
    void open(const entry_t& field);
    bool is_open() const { return popup_.is_visible(); }
    void step(const entry_t& field, int32_t by);
    void enter();
    void call_other(const roster_item_t& item);
    void find();
    void add_neighbours();
    void show();

    struct field_t {
        entry_t* entry;
        const widget_t* group;
    };
    const calls_t calls_;
    entry_actions_t actions_;
    string_t text_;
    std::optional<uint64_t> typed_ms_;
    std::vector<field_t> fields_;
    string_t wanted_; // what has been looked for
    std::vector<shown_entry_t> found_;
    size_t room_ = 0;                // for so many on the screen
    std::optional<uint32_t> chosen_; // by the keys

    entries_view_t view_{entry_place_t::suggestions, actions_};
    button_t book_, close_session_;
    field_popup_t popup_;
    std::unique_ptr<neighbours_t::watch_t> watch_;
};

} // namespace app
