#pragma once

#include <optional>

#include "base/names.h"
#include "base/system/geometry.h"
#include "base/text/string.h"
#include "ui/toolkit/gtk_types.h"
#include "ui/toolkit/row_key.h"

// For the widgets of this folder only.
namespace app {

// What a screen reader is told of the rows or tiles that a widget paints itself.
class spoken_rows_t {
public:
    virtual uint32_t count() const = 0;
    virtual row_key_t key(uint32_t row) const = 0;
    virtual uint32_t find(row_key_t key, uint32_t near) const = 0; // UINT32_MAX where it's gone
    virtual string_t spoken_text(uint32_t row) const = 0;
    virtual rect_t place(uint32_t row) const = 0; // on the screen
    virtual bool shows(uint32_t row) const = 0;
    virtual bool is_selected(uint32_t row) const = 0;
    virtual bool has_focus(uint32_t row) const = 0;
    virtual std::optional<bool> is_open(uint32_t row) const = 0; // where it has others below it
    virtual void set_selected(uint32_t row, bool on) = 0;

protected:
    ~spoken_rows_t() = default;
};

// A GtkFixed with a window of its own, which tells of them.
GtkWidget* make_spoken_rows(spoken_rows_t& rows);
void forget_spoken_rows(GtkWidget* widget); // before they go
void tell_spoken_focus(GtkWidget* widget, uint32_t row);
void tell_spoken_selection(GtkWidget* widget);
void tell_spoken_rows(GtkWidget* widget); // others have come, or some have gone

} // namespace app
