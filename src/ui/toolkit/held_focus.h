#pragma once

#include "ui/toolkit/gtk_types.h"

// For the widgets of this folder only.
namespace app {

// Gives the keyboard to a widget that makes nothing of it: the Tab key leads on into what it holds. Screen
// readers call it by what is written there.
void hold_focus(GtkWidget* widget);

// What has the keyboard may go, as a button that has done its work. From then on, the Tab key leads on from
// where it was, and not from the upper edge of the window.
void keep_focus_near(GtkWidget* window);

} // namespace app
