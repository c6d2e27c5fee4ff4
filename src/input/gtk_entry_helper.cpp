// A GTK program that tests type into: gtk_entry_helper FILE. The file holds what stands in its entry.

#include <gtk/gtk.h>

int main(int count, char** arguments) {
    gtk_init(&count, &arguments);
    GtkWidget* const window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget* const entry = gtk_entry_new();
    gtk_window_set_title(GTK_WINDOW(window), "reader");
    gtk_container_add(GTK_CONTAINER(window), entry);
    g_signal_connect(entry,
                     "changed",
                     G_CALLBACK(+[](GtkEntry* changed, gpointer path) {
                         g_file_set_contents(
                             static_cast<const char*>(path), gtk_entry_get_text(changed), -1, nullptr);
                     }),
                     arguments[1]);
    gtk_widget_show_all(window);
    gtk_main();
}
