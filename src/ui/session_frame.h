#pragma once

#include "roster/computers.h"
#include "ui/toolkit/covering_area.h"
#include "ui/toolkit/window.h"

namespace app {

// What a session's page wants of the main window that it stands in. The page is session_page_t, in
// ui/session/; the main window owns it, and shows one at a time.
//
//   +------------------------------------------------------------+
//   | logo  tab: title  x                                        |
//   | [address          status() ] tools()                       |   <- the header
//   +------------------------------------------------------------+
//   |                                                            |
//   |                    the page                                |
//   +------------------------------------------------------------+
class session_frame_t {
public:
    // Who is there: for the address field, and the tab. Often, and first from the page's constructor.
    virtual void show_computer(const string_t& address, const string_t& title) = 0;
    virtual row_t&
    status() = 0; // pictures in the address field, at its end. Both rows are empty when the page
    virtual row_t& tools() = 0; // is made, and what it has put there goes with it.

    // The whole screen for the page, without the header, which is shown for a moment.
    virtual void set_full_screen(bool on) = 0;
    virtual bool is_full_screen() const = 0;
    virtual covering_area_t& header() = 0;
    virtual window_t& window() = 0; // to bring it to the front, or to ask for attention
    virtual computers_t& computers() = 0;

    // The session is over, and its user has read why: the first page is back, with the address in its field.
    // Deletes the page, so it is the last thing that a handler does.
    virtual void leave() = 0;
    virtual bool ends_with_session() const = 0; // the whole window, instead of that

protected:
    ~session_frame_t() = default;
};

} // namespace app
