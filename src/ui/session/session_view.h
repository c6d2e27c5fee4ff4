#pragma once

#include "session/viewer/session.h"
#include "ui/application.h"
#include "ui/session_frame.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/menu.h"

namespace app {

class session_panel_t;

// A session's page, for the parts that subjects add to it: see parts.h.
class session_view_t {
public:
    virtual application_t& application() = 0;
    virtual session_t& session() = 0;
    virtual session_frame_t& frame() = 0;

    virtual void show_dialog(std::unique_ptr<dialog_t> dialog) = 0; // in place of all else
    virtual bool has_dialog() = 0;                                  // which a menu doesn't replace
    virtual void select_panel(session_panel_t& panel) = 0;
    virtual void call_user(const session_panel_t& panel) = 0; // it asks him something. He may look elsewhere
    virtual void on_menu(bool is_open) = 0; // over the screen, which has no use for the keyboard meanwhile
    virtual void hold_header(bool on) = 0;  // also in full screen, while something there calls for him

    // The screen
    virtual void toggle_full_screen() = 0;
    virtual void adapt_resolution(bool on) = 0; // of the other one to the view
    virtual bool is_adapted() = 0;              // as the view is now
    virtual void take_screenshot() = 0;
    virtual bool has_picture() = 0;
    virtual uint64_t idle_ms() = 0; // since his last key or click, also elsewhere

    virtual result_t end_reason() = 0; // once it is over

protected:
    ~session_view_t() = default;
};

// A part in the header: a button, or a picture in the address field. Buttons show while the user is in.
class session_piece_t : public row_t {
public:
    using row_t::row_t;
    virtual void refresh() {}                    // what the session or its features tell has changed
    virtual bool stays() const { return false; } // a button that also shows before and after
    virtual const char* unfinished() const { return nullptr; } // see session_panel_t
};

// A page of its own in place of the screen. Its tab stands behind those of the monitors.
class session_panel_t : public column_t {
public:
    session_panel_t(drawing_t its_drawing, const layout_t& layout, const string_t& its_title)
        : column_t(layout), drawing(its_drawing), title(its_title) {}
    virtual void refresh() {}
    virtual void on_shown() {}                    // which gives it the keyboard, too
    virtual bool has_tab() const { return true; } // now
    // What would be lost if the session ended now: the key of a question, with "%s" for "title" and "msg".
    virtual const char* unfinished() const { return nullptr; }

    const drawing_t drawing; // of the tab
    const string_t title;
};

} // namespace app
