#include "ui/toolkit/list_view.h"

#include <algorithm>

#include "ui/toolkit/gtk_signals.h"
#include "ui/toolkit/keys.h"

namespace app {

namespace {

constexpr int picture_column = 0; // of the store, before those of the texts

GtkTreePath* path_of(uint32_t row) {
    return gtk_tree_path_new_from_indices(static_cast<int>(row), -1);
}

} // namespace

list_view_t::list_view_t(const list_style_t& style)
    : widget_t(gtk_scrolled_window_new(nullptr, nullptr)), view_(gtk_tree_view_new()) {
    std::vector<GType> types(style.columns.size() + 1, G_TYPE_STRING);
    types[picture_column] = GDK_TYPE_PIXBUF;
    rows_ = gtk_list_store_newv(static_cast<int>(types.size()), types.data());
    GtkTreeView* const view = GTK_TREE_VIEW(view_);
    gtk_tree_view_set_model(view, GTK_TREE_MODEL(rows_));
    g_object_unref(rows_); // the view keeps it
    gtk_tree_view_set_headers_visible(view, style.has_titles);
    gtk_tree_view_set_enable_search(view, FALSE);

    for (const list_column_t& about : style.columns) {
        const int index = static_cast<int>(columns_.size()) + 1;
        GtkTreeViewColumn* const column = gtk_tree_view_column_new();
        if (columns_.empty()) {
            GtkCellRenderer* const picture = gtk_cell_renderer_pixbuf_new();
            gtk_tree_view_column_pack_start(column, picture, FALSE);
            gtk_tree_view_column_add_attribute(column, picture, "pixbuf", picture_column);
        }
        GtkCellRenderer* const text = gtk_cell_renderer_text_new();
        gtk_tree_view_column_pack_start(column, text, TRUE);
        gtk_tree_view_column_add_attribute(column, text, "text", index);
        g_object_set(text,
                     "editable",
                     about.is_editable,
                     "ellipsize",
                     about.grows ? PANGO_ELLIPSIZE_END : PANGO_ELLIPSIZE_NONE,
                     nullptr);
        gtk_tree_view_column_set_title(column, about.title.c_str());
        gtk_tree_view_column_set_expand(column, about.grows);
        gtk_tree_view_column_set_clickable(column, style.has_titles);
        gtk_tree_view_append_column(view, column);
        columns_.push_back({column, text, about.is_editable});
        signals_t(this, column).connect<&list_view_t::on_title_clicked>("clicked");
        signals_t(this, text)
            .connect<&list_view_t::on_edited>("edited")
            .connect<&list_view_t::on_cancel>("editing-canceled");
    }

    GtkTreeSelection* const selection = gtk_tree_view_get_selection(view);
    gtk_tree_selection_set_mode(selection,
                                style.selects_many ? GTK_SELECTION_MULTIPLE : GTK_SELECTION_SINGLE);
    signals_t(this, selection).connect<&list_view_t::on_selection_changed>("changed");
    signals_t(this, view)
        .connect<&list_view_t::on_button_press>("button-press-event")
        .connect<&list_view_t::on_key_press>("key-press-event")
        .connect<&list_view_t::on_row_activated>("row-activated");

    GtkScrolledWindow* const area = GTK_SCROLLED_WINDOW(gtk());
    gtk_scrolled_window_set_policy(area, GTK_POLICY_NEVER, GTK_POLICY_AUTOMATIC);
    gtk_scrolled_window_set_shadow_type(area, GTK_SHADOW_IN);
    set_size(style.size);
    gtk_container_add(GTK_CONTAINER(gtk()), view_);
    gtk_widget_show(view_);
}

uint32_t list_view_t::count() const {
    return gtk_tree_model_iter_n_children(GTK_TREE_MODEL(rows_), nullptr);
}

uint32_t list_view_t::add(const list_row_t& row) {
    const uint32_t index = count();
    GtkTreeIter made;
    gtk_list_store_append(rows_, &made);
    set(index, row);
    return index;
}

bool list_view_t::find(uint32_t row, GtkTreeIter* out) const {
    return gtk_tree_model_iter_nth_child(GTK_TREE_MODEL(rows_), out, nullptr, static_cast<int>(row));
}

void list_view_t::set(uint32_t row, const list_row_t& content) {
    GtkTreeIter at;
    if (!find(row, &at))
        throw invalid_argument_exception_t("row");
    const picture_t picture = content.drawing ? to_picture(content.drawing) : picture_t();
    gtk_list_store_set(rows_, &at, picture_column, picture.pixbuf(), -1);
    for (size_t i = 0; i < std::min(content.texts.size(), columns_.size()); ++i)
        gtk_list_store_set(rows_, &at, static_cast<int>(i) + 1, content.texts[i].c_str(), -1);
}

void list_view_t::remove(uint32_t row) {
    GtkTreeIter at;
    if (!find(row, &at))
        throw invalid_argument_exception_t("row");
    gtk_list_store_remove(rows_, &at);
}

void list_view_t::clear() {
    gtk_list_store_clear(rows_);
}

std::vector<uint32_t> list_view_t::selected() const {
    std::vector<uint32_t> result;
    GtkTreeSelection* const selection = gtk_tree_view_get_selection(GTK_TREE_VIEW(view_));
    GList* const paths = gtk_tree_selection_get_selected_rows(selection, nullptr);
    for (GList* path = paths; path; path = path->next) {
        result.push_back(gtk_tree_path_get_indices(static_cast<GtkTreePath*>(path->data))[0]);
        gtk_tree_path_free(static_cast<GtkTreePath*>(path->data));
    }
    g_list_free(paths);
    return result;
}

void list_view_t::select(uint32_t row) {
    GtkTreePath* const path = path_of(row);
    gtk_tree_view_set_cursor(GTK_TREE_VIEW(view_), path, nullptr, FALSE);
    gtk_tree_path_free(path);
}

void list_view_t::edit(uint32_t row, uint32_t column) {
    const auto& [view_column, cell, is_editable] = columns_.at(column);
    GtkTreePath* const path = path_of(row);
    gtk_widget_grab_focus(view_);
    g_object_set(cell, "editable", TRUE, nullptr);
    gtk_tree_view_set_cursor(GTK_TREE_VIEW(view_), path, view_column, TRUE);
    g_object_set(cell, "editable", is_editable && !opened_, nullptr);
    gtk_tree_path_free(path);
}

void list_view_t::on_open(callable_t<void(uint32_t)> opened) {
    opened_ = std::move(opened);
    for (const column_t& column : columns_) // the first half of a double click must not begin to edit
        g_object_set(column.cell, "editable", column.is_editable && !opened_, nullptr);
}

void list_view_t::show_order(uint32_t column, bool is_descending) {
    for (size_t i = 0; i < columns_.size(); ++i)
        gtk_tree_view_column_set_sort_indicator(columns_[i].column, i == column);
    gtk_tree_view_column_set_sort_order(columns_.at(column).column,
                                        is_descending ? GTK_SORT_DESCENDING : GTK_SORT_ASCENDING);
}

void list_view_t::on_selection_changed() {
    const callable_t<void()> selected = selected_;
    if (selected)
        selected();
}

bool list_view_t::on_button_press(GdkEventButton* event) {
    if (event->button != 3 || !menu_asked_ ||
        event->window != gtk_tree_view_get_bin_window(GTK_TREE_VIEW(view_)))
        return false;
    // A click on one of several selected rows means them all.
    GtkTreePath* path = nullptr;
    const bool is_row = gtk_tree_view_get_path_at_pos(GTK_TREE_VIEW(view_),
                                                      static_cast<int>(event->x),
                                                      static_cast<int>(event->y),
                                                      &path,
                                                      nullptr,
                                                      nullptr,
                                                      nullptr);
    GtkTreeSelection* const selection = gtk_tree_view_get_selection(GTK_TREE_VIEW(view_));
    if (is_row && !gtk_tree_selection_path_is_selected(selection, path))
        gtk_tree_view_set_cursor(GTK_TREE_VIEW(view_), path, nullptr, FALSE);
    gtk_tree_path_free(path);
    const callable_t<void()> asked = menu_asked_;
    asked();
    return true;
}

// GTK would rather edit the row.
bool list_view_t::on_key_press(GdkEventKey* event) {
    const std::vector<uint32_t> rows = selected();
    if (!is_return(event->keyval) || rows.empty() || !opened_)
        return false;
    const callable_t<void(uint32_t)> opened = opened_;
    if (!is_repeated(event))
        opened(rows.front());
    return true;
}

void list_view_t::on_row_activated(GtkTreePath* path, GtkTreeViewColumn* /*column*/) {
    const callable_t<void(uint32_t)> opened = opened_;
    if (opened)
        opened(gtk_tree_path_get_indices(path)[0]);
}

void list_view_t::on_title_clicked(emitter_t column) {
    const callable_t<void(uint32_t)> clicked = title_clicked_;
    const auto found = std::ranges::find(columns_, column.object, &column_t::column);
    if (clicked)
        clicked(found - columns_.begin());
}

void list_view_t::on_edited(emitter_t cell, char* row, char* text) {
    const callable_t<void(uint32_t, uint32_t, const string_t&)> edited = edited_;
    const auto found = std::ranges::find(columns_, cell.object, &column_t::cell);
    if (edited)
        edited(static_cast<uint32_t>(std::atoi(row)), found - columns_.begin(), text);
}

void list_view_t::on_cancel() {
    const callable_t<void()> canceled = edit_canceled_;
    if (canceled)
        canceled();
}

} // namespace app
