#include "ui/toolkit/clipboard.h"

#include <gtk/gtk.h>

namespace app {

void copy_text(const string_t& text) {
    GtkClipboard* const clipboard = gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
    gtk_clipboard_set_text(clipboard, text.c_str(), static_cast<int>(text.length()));
    gtk_clipboard_set_can_store(clipboard, nullptr, 0);
}

} // namespace app
