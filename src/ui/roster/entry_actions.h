#pragma once

#include <map>
#include <span>

#include "roster/contacts.h"
#include "ui/main/page.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/tile_view.h"
#include "ui/toolkit/timer.h"

namespace app {

class entries_view_t;
class entry_actions_t;

// Where computers are listed, which decides what can be done with them.
enum class entry_place_t : uint8_t {
    address_book, // the current one
    contacts,     // the user's own: his recent calls and favourites
    nearby,
    suggestions, // below a field that keeps the focus
};

// What an action is about.
struct entry_work_t {
    entry_actions_t& of;  // the page: see there for what an action can use
    entries_view_t& view; // with the one that was clicked
    entry_place_t place;
    roster_items_t items;  // that are selected, each computer once; at least one
    roster_item_t clicked; // one of them
};

// An action with computers is a row of the table in entry_actions.cpp. Menus and buttons are made of it.
struct entry_action_t {
    const char* text; // its key
    drawing_t drawing;
    std::vector<entry_place_t> places;
    void (*run)(const entry_work_t& work);
    std::vector<const char*> features = {};                 // settings: it is there if all are on
    bool (*is_offered)(const entry_work_t& work) = nullptr; // asked each time that the menu opens
    std::vector<entry_place_t> row_buttons = {};            // where each row has one for it, too
};
std::span<const entry_action_t> entry_actions();

// The views of computers on one page, with one selection and one menu. It outlives them.
//
//   entry_actions_t actions_{frame, contacts_, dialogs_};
//   entries_view_t favorites_{entry_place_t::contacts, actions_};
//   entries_view_t recent_{entry_place_t::contacts, actions_};
class entry_actions_t {
public:
    entry_actions_t(page_frame_t& its_frame, contacts_t& its_contacts, dialog_host_t& its_dialogs);

    // For the actions
    page_frame_t& frame;
    contacts_t& contacts;
    dialog_host_t& dialogs;
    void ask(const string_t& question, callable_t<void()> confirmed);
    // About the address book that is shown: when another one is, the question goes.
    void ask_about_book(const string_t& question, callable_t<void()> confirmed);
    // What has gone wrong, once nobody is writing.
    void tell(const string_t& trouble, callable_t<void()> read = {});
    // The relay may answer after the page has gone: such a call does nothing then.
    template <class Call>
    auto while_there(Call call) const {
        return [call = std::move(call), life = std::weak_ptr(life_)](const auto&... answer) {
            if (!life.expired())
                call(answer...);
        };
    }

    void wake(const roster_item_t& item); // until it's there
    void stop_waking(const roster_items_t& items);
    bool is_waking(const roster_item_t& item) const { return waking_.contains(item.cid); }

    roster_items_t selected() const; // in all views, in their order
    void on_select(callable_t<void()> selected) { selection_.on_change(std::move(selected)); }
    void deselect_all() { selection_.clear(); }
    bool is_writing() const;                  // a name, which is kept when the focus goes
    void forget(const roster_items_t& items); // which the user has taken away: see entries_view_t

private:
    friend class entries_view_t;
    bool is_there(const entry_action_t& action, entry_place_t place) const;
    entry_work_t work(entries_view_t& view, const roster_item_t& clicked);
    void run(char_view_t text, entries_view_t& view, const roster_item_t& clicked);
    void show_menu(entries_view_t& view, const roster_item_t& clicked);
    std::vector<menu_item_t> menu_items();
    void tell_next();

    tile_selection_t selection_;
    std::vector<entries_view_t*> views_;
    std::optional<entry_work_t> asked_; // when the menu opened: whatever is selected since
    menu_t menu_;
    std::map<uint32_t, std::unique_ptr<waking_t>> waking_; // by the computers' IDs
    struct trouble_t {
        string_t text;
        callable_t<void()> read;
    };
    std::vector<trouble_t> troubles_;
    const std::shared_ptr<char> life_ = std::make_shared<char>();
    ui_timer_t next_trouble_{{this, &entry_actions_t::tell_next}};
};

} // namespace app
