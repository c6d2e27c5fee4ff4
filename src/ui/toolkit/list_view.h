#pragma once

#include <vector>

#include "ui/toolkit/drawing.h"
#include "ui/toolkit/widget.h"

namespace app {

struct list_column_t {
    string_t title = {};
    bool grows = false;
    bool is_editable = false; // by a click on a selected row
};

struct list_row_t {
    std::vector<string_t> texts; // one a column
    drawing_t drawing = {};      // before the first of them
};

struct list_style_t {
    std::vector<list_column_t> columns = {{.grows = true}};
    bool has_titles = false;
    bool selects_many = false;
    extent_t size = {-1, 150};
};

// Rows of texts, with a scroll bar. The owner keeps what they stand for, in the same order.
class list_view_t : public widget_t {
public:
    explicit list_view_t(const list_style_t& style = {});

    uint32_t count() const;
    uint32_t add(const list_row_t& row); // at the end; its index
    void set(uint32_t row, const list_row_t& content);
    void remove(uint32_t row);
    void clear();

    std::vector<uint32_t> selected() const; // in order
    void select(uint32_t row);              // and no other
    void edit(uint32_t row, uint32_t column = 0);

    void on_select(callable_t<void()> selected) { selected_ = std::move(selected); }
    // A double click or Return. Then a click on a selected row doesn't edit it, only edit() does.
    void on_open(callable_t<void(uint32_t row)> opened);
    void on_menu(callable_t<void()> asked) {
        menu_asked_ = std::move(asked);
    } // right click; selects its row first
    // The list shows the old text until the owner sets the new one.
    void on_edit(callable_t<void(uint32_t row, uint32_t column, const string_t& text)> edited) {
        edited_ = std::move(edited);
    }
    void on_edit_canceled(callable_t<void()> canceled) { edit_canceled_ = std::move(canceled); }
    // A click on a title: the owner sorts, and shows by what.
    void on_title(callable_t<void(uint32_t column)> clicked) { title_clicked_ = std::move(clicked); }
    void show_order(uint32_t column, bool is_descending);

private:
    struct column_t {
        GtkTreeViewColumn* column;
        GtkCellRenderer* cell;
        bool is_editable;
    };
    bool find(uint32_t row, GtkTreeIter* out) const;
    void on_selection_changed();
    bool on_button_press(GdkEventButton* event);
    bool on_key_press(GdkEventKey* event);
    void on_row_activated(GtkTreePath* path, GtkTreeViewColumn* column);
    void on_title_clicked(emitter_t column);
    void on_edited(emitter_t cell, char* row, char* text);
    void on_cancel();

    GtkWidget* const view_;
    GtkListStore* rows_;
    std::vector<column_t> columns_;
    callable_t<void()> selected_;
    callable_t<void(uint32_t)> opened_;
    callable_t<void()> menu_asked_;
    callable_t<void(uint32_t, uint32_t, const string_t&)> edited_;
    callable_t<void()> edit_canceled_;
    callable_t<void(uint32_t)> title_clicked_;
};

} // namespace app
