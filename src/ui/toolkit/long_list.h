#pragma once

#include "ui/toolkit/button.h"
#include "ui/toolkit/tile_view.h"

namespace app {

struct list_column_t {
    string_t title = {};
    bool grows = false;
    bool is_number = false;  // stands at the right edge
    string_t widest = {};    // a text for which it is just wide enough, as it is for its title
    int32_t needs_width = 0; // of the list: in a narrower one it doesn't show
};

struct list_style_t {
    std::vector<list_column_t> columns = {{.grows = true}};
    bool has_titles = false;
    bool selects_many = false;
    extent_t size = {-1, 150};
};

// What a list asks its owner for while it draws a row, or looks for a name that begins with the typed
// letters.
struct list_source_t {
    callable_t<string_t(uint32_t row, uint32_t column)> text; // in the first column it can be edited
    callable_t<picture_t(uint32_t row)> picture = {};         // before that; 16 pixels large
    callable_t<bool(uint32_t row)> is_editable = {};          // by F2. All are, without it
};

// Rows of one height, as many as there are: 100,000 files are there at once. The owner keeps them, in the
// order in which they show:
//
//   long_list_t list_{{.columns = {{.title = tr("..."), .grows = true},
//                                  {.title = tr("..."), .is_number = true, .widest = "1023.9 MiB"}}},
//                     {.text = [this](uint32_t row, uint32_t column) { return files_[row].text(column); }}};
//
//   sort(files_);
//   list_.show(keys(files_));
//
// After each change of any kind he shows the rows anew. What is selected stays so, wherever it stands now,
// and so do the place and a name half typed. The row with the cursor doesn't move on the screen.
class long_list_t : public column_t, public has_cursor_t {
public:
    long_list_t(const list_style_t& style, list_source_t source);

    void show(std::vector<row_key_t> rows) { rows_.show(std::move(rows)); } // no key twice
    uint32_t count() const { return rows_.count(); }

    std::vector<uint32_t> selected() const { return rows_.selected(); } // in order
    void select(uint32_t row) { rows_.select(row); }                    // and no other, and shows it
    void edit(uint32_t row, const std::optional<string_t>& draft = {}) { rows_.edit(row, draft); }
    bool is_edited() const { return rows_.edited().has_value(); } // also where F2 has begun it
    GtkWidget* field() const override { return rows_.field(); }
    rect_t cursor_place() const override { return rows_.cursor_place(); }

    void on_select(callable_t<void()> selected) { selection_.on_change(std::move(selected)); }
    void on_open(callable_t<void(uint32_t row)> opened) {
        rows_.on_open(std::move(opened));
    } // double click, Return
    // A right click, which selects its row first, or the key for it.
    void on_menu(callable_t<void()> asked) { rows_.on_menu(std::move(asked)); }
    void on_delete(callable_t<void()> asked) { rows_.on_delete(std::move(asked)); } // what is selected
    // By Return, or when the focus goes elsewhere. The list shows the old text until the owner has the new
    // one.
    void on_edit(callable_t<void(uint32_t row, const string_t& text)> edited) {
        rows_.on_edit(std::move(edited));
    }
    void on_edit_canceled(callable_t<void()> canceled) { rows_.on_edit_canceled(std::move(canceled)); }
    // A click on a title: the owner sorts, and shows by what.
    void on_title(callable_t<void(uint32_t column)> clicked) { title_clicked_ = std::move(clicked); }
    void show_order(uint32_t column, bool is_descending);

private:
    struct shown_column_t {
        list_column_t about;
        std::unique_ptr<widget_t> title; // its place is that of the column
    };
    button_style_t title_style(const list_column_t& column, const char* order = nullptr) const;
    rect_t cell(uint32_t column, extent_t row) const;
    string_t all_texts(uint32_t row) const;
    rect_t text_place(uint32_t column, extent_t row) const;
    void paint(cell_painter_t& to, const tile_look_t& look) const;
    void on_rows_placed(GdkRectangle* place);
    void on_size_request(GtkRequisition* needed);
    void on_placed(GdkRectangle* place);

    const list_source_t source_;
    std::vector<shown_column_t> columns_;
    callable_t<void(uint32_t)> title_clicked_;
    row_t titles_;
    const std::unique_ptr<widget_t> corner_ = gap({0, 0}); // over the scroll bar
    tile_selection_t selection_;
    tile_view_t rows_;
};

} // namespace app
