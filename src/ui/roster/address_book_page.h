#pragma once

#include "ui/roster/book_bar.h"
#include "ui/roster/entries_view.h"
#include "ui/roster/filter_bar.h"
#include "ui/roster/sort_titles.h"
#include "ui/roster/tag_column.h"
#include "ui/toolkit/page_area.h"

namespace app {

// The computers that a team keeps together, a page of one of its address books at a time:
//
//   Tags 12            |  Tags: [office x]
//   [ find a tag    ]  |-----------------------
//   - customers 8      |  [  ] [  ] [  ] [  ]
//       north 3        |  [  ] [  ]
class address_book_page_t final : public page_t {
public:
    explicit address_book_page_t(page_frame_t& frame);
    ~address_book_page_t() override;

    // Of the page: it takes computers_t::to_add.
    static constexpr uint32_t adding = 1;
    void show_section(uint32_t number) override;
    void on_shown() override;
    widget_t* toolbar() override { return &bar_; }
    bool has_dialog() const override { return dialogs_.has_dialog() || actions_.is_writing(); }
    bool may_close(const callable_t<void()>& then) override { return dialogs_.may_close(then); }

private:
    using query_t = address_books_t::query_t;

    void on_news(uint32_t news);
    void on_settings();
    void show_settings();
    uint32_t page_size() const;
    void show_book();
    void show_entries(bool is_other_page);
    uint32_t count_pages() const;
    void show_place();
    void show_notice();
    void add_waiting();

    void ask(uint32_t delay_ms);
    void ask_now();
    void turn_to(uint32_t page);
    void leave_search();
    void set_order(uint32_t key, bool is_descending);
    void reset_filters();
    void remove_tag(const string_t& tag);
    void delete_tags(const string_t& tag);

    std::vector<menu_item_t> book_items();
    std::vector<menu_item_t> order_items();
    std::vector<menu_item_t> look_items();
    std::vector<menu_item_t> size_items();

    page_frame_t& frame_;
    address_books_t& books_;
    query_t query_;         // as it will be asked
    uint32_t list_key_ = 0; // by which rows are sorted: tiles are always by name
    bool is_list_descending_ = false;
    uint32_t shown_look_ = 0;
    uint64_t shown_book_ = 0;
    bool is_leaving_search_ = false; // as soon as what it finds is there

    column_t content_;
    dialog_area_t dialogs_{grow(content_)};
    contacts_t contacts_;
    entry_actions_t actions_;
    book_bar_t bar_;
    tag_column_t tags_;
    filter_bar_t filters_;
    label_t notice_{"", {.font = "DejaVu Sans 12", .color = rule_grey, .wraps = true}};
    button_t new_book_;
    column_t notice_area_;
    entries_view_t entries_;
    sort_titles_t titles_;
    button_t previous_, next_; // below the entries
    row_t pages_;
    page_area_t list_;

    ui_timer_t ask_timer_{{this, &address_book_page_t::ask_now}};
    msg_port_t port_;
    setting_t<uint32_t> look_, page_size_;
    std::unique_ptr<address_books_t::watch_t> watch_;
};

} // namespace app
