#pragma once

#include "ui/toolkit/button.h"
#include "ui/toolkit/elastic_row.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/menu_field.h"

namespace app {

// The address book's part of the window's bar. It only shows and asks: its page knows what that means.
//
//   [book v] | [+ Add Entry...]  [ search      ]  [order] [view]  |< < 2/5 > >|  [25 v]
class book_bar_t : public row_t {
public:
    using items_t = callable_t<std::vector<menu_item_t>()>;
    struct calls_t {
        items_t books, orders, looks, sizes;
        callable_t<void()> add;
        callable_t<void()> search; // for another text
        callable_t<void()> leave;  // the search field, downwards
        callable_t<void(uint32_t page)> turn;
    };
    explicit book_bar_t(const calls_t& calls);

    void show_book(const string_t& name, bool is_there);
    void offer_forms(bool on); // else one is open, which they would replace
    void show_order(bool is_descending);
    void show_look(uint32_t look);
    void show_page(uint32_t page, uint32_t pages);
    void show_size(uint32_t size);
    entry_t& search() { return search_; }

private:
    uint32_t page_ = 0, pages_ = 1;
    menu_field_t book_;
    button_t add_;
    entry_t search_;
    menu_field_t order_, look_;
    button_t first_, previous_;
    label_t place_{"1/1"};
    button_t next_, last_;
    menu_field_t size_;
    elastic_row_t all_;
};

// For flat buttons with a drawing alone, which take the focus.
button_style_t flat_tool(const char* drawing);

} // namespace app
