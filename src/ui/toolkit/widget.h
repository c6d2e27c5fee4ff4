#pragma once

#include <memory>
#include <vector>

#include "base/containers/callable.h"
#include "base/names.h"
#include "base/system/geometry.h"
#include "ui/toolkit/gtk_types.h"

namespace app {

// A widget and its one owner: when the object goes, the widget leaves its window.
//
//   class rename_panel_t {
//       entry_t name_;
//       button_t ok_{tr("kl.dlg.ok"), {this, &rename_panel_t::accept}};
//       window_t window_{{.title = tr("kl.rename")},
//                        column({.spacing = 10, .border = 15},
//                               label(tr("kl.rename.hint")),
//                               row({.spacing = 10}, grow(name_), ok_))};
//   };
//
// What needs a name is a member, such as name_. What needs none is made where it stands, by the function that
// is called like its class, and belongs to the layout: label(...) makes a label_t. See layout.h.
//
// Every signal takes a callable_t. It may raise, which is logged, and it may delete any widget, also the one
// that calls it. All widgets live on the GTK thread; see gtk_thread.h for the way there.
class widget_t {
public:
    virtual ~widget_t();
    widget_t(const widget_t&) = delete;
    widget_t& operator=(const widget_t&) = delete;

    void set_visible(bool on); // windows and popups begin hidden, everything in them visible
    bool is_visible() const;
    void set_enabled(bool on); // a disabled widget takes neither pointer nor keys, nor does what it holds
    bool is_enabled() const;   // also false in a disabled one
    void set_tooltip(const string_t& text);
    void set_size(extent_t least); // more where it needs more; -1 stands for that alone
    bool is_mapped() const;        // it is on the screen: visible, as is all in which it stands
    virtual void grab_focus();     // for its field
    void hold_focus();             // without using it: the Tab key leads on into what it holds
    void focus_first();            // of what it holds, as the Tab key does
    void redraw();

    rect_t place() const; // in pixels of the screen, while it is there
    GtkWidget* gtk() const { return widget_; }
    virtual GtkWidget* field() const { return widget_; } // the part of it that takes the focus

protected:
    explicit widget_t(GtkWidget* made);
    void stop_listening();                         // to GTK: for destructors that take the widget apart
    extent_t least_size() const { return least_; } // in pixels of the screen

private:
    friend class signals_t; // by which the widgets of this folder listen to GTK
    struct connection_t {
        void* object;
        unsigned long id;
    };

    void on_size_request(GtkRequisition* needed);

    GtkWidget* const widget_;
    extent_t least_ = {-1, -1};
    extent_t request_ = {-1, -1}; // to GTK
    bool has_least_ = false;
    std::vector<connection_t> connections_;
};

} // namespace app
