#include "ui/toolkit/notebook.h"

#include <gtk/gtk.h>

#include "base/errors/exception.h"

namespace app {

notebook_t::notebook_t() : container_t(gtk_notebook_new()) {}

notebook_t::~notebook_t() {
    while (gtk_notebook_get_n_pages(GTK_NOTEBOOK(gtk())) > 0)
        gtk_notebook_remove_page(GTK_NOTEBOOK(gtk()), 0);
}

void notebook_t::add(child_t page, child_t tab) {
    GtkWidget* const title = take(std::move(tab)).widget;
    gtk_notebook_append_page(GTK_NOTEBOOK(gtk()), take(std::move(page)).widget, title);
}

void notebook_t::select(const widget_t& page) {
    const int index = gtk_notebook_page_num(GTK_NOTEBOOK(gtk()), page.gtk());
    if (index < 0)
        throw invalid_argument_exception_t("page");
    gtk_notebook_set_current_page(GTK_NOTEBOOK(gtk()), index);
}

bool notebook_t::is_selected(const widget_t& page) const {
    const int index = gtk_notebook_page_num(GTK_NOTEBOOK(gtk()), page.gtk());
    return index >= 0 && index == gtk_notebook_get_current_page(GTK_NOTEBOOK(gtk()));
}

} // namespace app
