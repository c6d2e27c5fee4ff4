#pragma once

#include <map>

#include "ui/main/address_fields.h"
#include "ui/main/first_page.h"
#include "ui/main/page.h"
#include "ui/session/menu_button.h"
#include "ui/session/session_page.h"
#include "ui/toolkit/shield.h"
#include "ui/toolkit/tabs.h"

namespace app {

// The window of a frontend: the first page, or a session in its place, and any other pages beside it. Another
// session gets another window, in a process of its own.
//
//   main_window_t window(application);
//   window.call({.address = "123456789"});
//   window.show_page(main_page_kind_t::settings);
class main_window_t final : public session_frame_t, public page_frame_t {
public:
    // One that nobody here has asked for leaves the keyboard to who writes elsewhere.
    explicit main_window_t(application_t& application, bool is_asked_for = true);
    ~main_window_t();

    // Nobody is to be called, for now: the user sees what is new in this version, or his address book.
    void greet();
    void call(session_t::call_t call, bool ends_with_session = false);
    void show_session(link_end_t link); // after the other computer has switched sides
    void refresh();                     // what application_t::network() says has changed
    // Once there is no session, and its user has read why: now, or after the last one.
    void when_free(callable_t<void()> call) override;
    void play(const string_t& recording) override;
    void show_page(main_page_kind_t kind, uint32_t section = 0) override;
    void close_page(main_page_kind_t kind) override;
    void close_window() override;
    const string_t& called() const { return called_; }  // the address of the last call
    uint32_t called_for() const { return called_for_; } // and its channels
    bool has_focus() const { return window_.has_focus(); }
    bool has_dialog(); // beside the session's
    bool has_half_address() const { return address_.is_being_typed(); }

private:
    // For the session's page
    void show_computer(const string_t& address, const string_t& title) override;
    row_t& status() override { return status_; }
    row_t& tools() override { return tools_; }
    void set_full_screen(bool on) override;
    bool is_full_screen() const override { return is_full_screen_; }
    covering_area_t& header() override { return tabs_.header(); }
    window_t& window() override { return window_; }
    void leave() override;
    bool ends_with_session() const override { return ends_with_session_; }

    // For the other pages
    application_t& application() override { return application_; }
    computers_t& computers() override { return computers_; }
    void call(const string_t& address, uint32_t channels) override;

    void call_typed();
    void call_for(uint32_t channels);                           // whom the fields name
    void call_next(const string_t& address, uint32_t channels); // in the place of the last session
    bool is_own(const typed_address_t& typed);                  // and says so
    void show_selected(const string_t& address);
    void close_session();
    void close_shown();
    void ask_close(main_page_kind_t kind);
    void show_own_page();
    page_t* find_page(main_page_kind_t kind) const;
    page_t* shown_page() const; // null for the first one and the session
    bool is_in_form() const;    // the user is, on such a page, and goes on there whatever happens elsewhere
    void on_select();
    void show_heading();
    void show_star();
    void turn_star();
    void remove_session();
    void forget_called();
    void show_session_page(std::unique_ptr<session_page_t> page);

    // What suggestions ask. They open over a session, too, which has taken the first page's place.
    class suggestion_dialogs_t final : public dialog_host_t {
    public:
        explicit suggestion_dialogs_t(main_window_t& window) : window_(window) {}
        void show_dialog(std::unique_ptr<dialog_t> dialog) override;
        void close_dialog() override { host().close_dialog(); }
        // What comes unasked also waits until he is back from another page: he may be writing there.
        bool has_dialog() const override {
            return host().has_dialog() || (window_.shown_page() && !is_asked_for());
        }

    private:
        dialog_host_t& host() const;
        main_window_t& window_;
    };

    application_t& application_;
    computers_t computers_;
    setting_t<bool> may_connect_;
    string_t called_; // the address of the session
    string_t title_;  // of its tab
    uint32_t called_for_ = screen_call;
    bool is_full_screen_ = false;
    bool ends_with_session_ = false;
    bool comes_from_book_ = false; // the session
    callable_t<void()> when_free_;

    contacts_t contacts_;
    first_page_t first_page_;
    shield_t first_shield_{first_page_};
    suggestion_dialogs_t suggestion_dialogs_{*this};
    image_t network_;
    entry_t bar_address_;
    icon_button_t star_; // of the session's computer
    row_t status_{{.spacing = 5}};
    address_fields_t address_;
    icon_button_t connect_;
    call_buttons_t more_calls_;
    row_t tools_{{.spacing = 10}};
    image_t page_drawing_;
    label_t page_title_{"", {.font = "DejaVu Sans 12", .is_cut = true}};
    row_t page_tools_;
    icon_button_t history_, book_;
    menu_button_t general_;
    std::map<main_page_kind_t, std::unique_ptr<page_t>> pages_;
    tab_view_t tabs_;
    window_t window_;
    std::unique_ptr<session_page_t> session_;
};

} // namespace app
