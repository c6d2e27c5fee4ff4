#pragma once

#include "base/names.h"
#include "base/text/string.h"
#include "ui/toolkit/gtk_types.h"

// For screen readers.
namespace app {

class control_t;
class widget_t;

// What has happened by itself, such as a call: they read it out, as a notification, wherever the keyboard is.
void announce(const widget_t& where, const string_t& text);
void announce(const widget_t& news); // all that is written there, but on its buttons

// The rest is for the widgets of this folder only.

// What a screen reader says that a control is.
enum class spoken_role_t { button, toggle, check_box, radio_option, link, tab };

// The box that a control is, for GTK. To screen readers it tells the control's role, its name, whether it is
// on, and how to click it. The name is what is written on the control, else its tooltip.
GtkWidget* make_spoken_box(control_t& control);
void forget_control(GtkWidget* box); // before the control goes
void tell_spoken_state(GtkWidget* box, bool is_on);

} // namespace app
