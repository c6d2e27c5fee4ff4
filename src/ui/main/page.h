#pragma once

#include "roster/computers.h"
#include "ui/application.h"
#include "ui/toolkit/colors.h"
#include "ui/toolkit/layout.h"
#include "ui/toolkit/window.h"

namespace app {

constexpr color_t calm_blue = rgb(239, 243, 250); // behind pages that introduce something

// The pages of the main window. There is one of each at a time.
enum class main_page_kind_t : uint32_t {
    welcome = 3,
    alias = 4,
    settings = 5,
    licences = 6,
    address_book = 8,
    recordings = 9,
};

// What a page wants of the main window that it stands in.
class page_frame_t {
public:
    virtual application_t& application() = 0;
    virtual window_t& window() = 0;
    virtual computers_t& computers() = 0; // that its user knows

    // Opens the page if it isn't there, and selects it. The section is for the page: see
    // page_t::show_section().
    virtual void show_page(main_page_kind_t kind, uint32_t section = 0) = 0;
    virtual void
    close_page(main_page_kind_t kind) = 0; // deletes it, so it is the last thing that a handler does
    virtual void close_window() = 0; // and with it the program, once there is nothing to ask about any more
    // In this window if it is free, else in a new one.
    virtual void call(const string_t& address, uint32_t channels = screen_call) = 0;
    virtual void play(const string_t& recording) = 0;    // a file, unless there is a session
    virtual void when_free(callable_t<void()> call) = 0; // once there is no session: now, or after the last

protected:
    ~page_frame_t() = default;
};

// A page of the main window, with a tab of its own. A new one is a row of the table in pages.cpp.
class page_t : public column_t {
public:
    page_t(const string_t& its_title, drawing_t its_drawing, const layout_t& layout = {})
        : column_t(layout), title(its_title), drawing(its_drawing) {}
    const string_t title;
    const drawing_t drawing;

    virtual string_t header_title() const { return title; } // in the header
    callable_t<void()> heading_changed;                     // for the window
    virtual void on_shown() { grab_focus(); }               // it has been selected
    virtual void refresh() {}                               // what application_t::network() says has changed
    virtual void show_section(uint32_t /*number*/) {}       // of those that it has
    // The user wants to close it. False: he has written something there, and is asked first. Then comes once
    // he gives that up.
    virtual bool may_close(const callable_t<void()>& /*then*/) { return true; }
    virtual widget_t* toolbar() { return nullptr; }   // in the header, in place of the title
    virtual bool has_dialog() const { return false; } // or something else that the user may be filling in
};

// By the table in pages.cpp.
std::unique_ptr<page_t> make_page(main_page_kind_t kind, page_frame_t& frame);
bool offers_address_book(page_frame_t& frame);

} // namespace app
