#pragma once

#include "base/names.h"
#include "base/system/geometry.h"
#include "ui/toolkit/gtk_types.h"

using GtkAdjustment = struct _GtkAdjustment;

// For the widgets of this folder only.
namespace app {

// The page that scrolls a widget, and which part of it shows, in pixels of the screen from the widget's top.
// Without a page, or before it shows, there is no scroll.
struct page_scroll_t {
    GtkAdjustment* scroll = nullptr;
    int32_t top = 0;
    int32_t bottom = 0;

    bool shows(const rect_t& part) const { return part.bottom > top && part.top < bottom; }
    void move(int32_t by) const;
    void move_to(const rect_t& part) const; // as little as possible
};
page_scroll_t page_of(GtkWidget* widget);

// A widget that moves its page after its own cursor: its page leaves it alone when it gets the focus.
void set_follows_cursor(GtkWidget* widget);
bool follows_cursor(GtkWidget* widget); // it, or one that it stands in

} // namespace app
