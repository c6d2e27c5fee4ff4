#include "ui/roster/address_book_page.h"

#include <algorithm>

#include "base/text/format.h"
#include "ui/roster/book_form.h"
#include "ui/toolkit/panned_area.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

constexpr uint32_t rows = 1; // kl.abook.view_type

} // namespace

address_book_page_t::address_book_page_t(page_frame_t& frame)
    : page_t(tr("kl.abook.title"), {"book"}, {.panel = {.background = page_grey}}), frame_(frame),
      books_(frame.computers().books), query_(books_.query()), list_key_(query_.sort_key),
      is_list_descending_(query_.sort_order == 1),
      contacts_(frame.application().surroundings().settings, frame.application().surroundings().ui),
      actions_(frame, contacts_, dialogs_), bar_({
                                                .books = {this, &address_book_page_t::book_items},
                                                .orders = {this, &address_book_page_t::order_items},
                                                .looks = {this, &address_book_page_t::look_items},
                                                .sizes = {this, &address_book_page_t::size_items},
                                                .add = [this] { show_add_form(actions_); },
                                                .search =
                                                    [this] {
                                                        is_leaving_search_ = false;
                                                        query_.text = bar_.search().text();
                                                        ask(100);
                                                    },
                                                .leave = {this, &address_book_page_t::leave_search},
                                                .turn = {this, &address_book_page_t::turn_to},
                                            }),
      tags_({.chosen = [this] { ask(50); },
             .found =
                 [this] {
                     bar_.search().set_text("");
                     ask(50);
                 },
             .rename = [this](const string_t& tag) { show_rename_tag_form(actions_, tag); },
             .remove = {this, &address_book_page_t::remove_tag}}),
      filters_([this](const string_t& tag) { tags_.deselect(tag); },
               {this, &address_book_page_t::reset_filters}),
      new_book_(
          tr("kl.abook.menu.add"), [this] { show_new_book_form(actions_); }, filled(accept_green)),
      notice_area_({.spacing = 10, .border = 20}, notice_, row({}, new_book_, filler())),
      entries_(entry_place_t::address_book, actions_),
      titles_(entries_.face(),
              [this](uint32_t key) {
                  set_order(key, !is_list_descending_); // each click turns the order, whatever it is by
              }),
      previous_(
          "", [this] { turn_to(query_.page - 1); }, flat_tool("chevron_left")),
      next_(
          "", [this] { turn_to(query_.page + 1); }, flat_tool("chevron_right")),
      pages_({.spacing = 30}, filler(), previous_, next_, filler()),
      list_(
          column({.spacing = 5, .border = 10, .panel = {.background = page_grey}}, titles_, entries_, pages_),
          [this] { actions_.deselect_all(); }),
      port_(frame.application().surroundings().ui),
      look_(frame.application().surroundings().settings, layer_id_t::user, "kl.abook.view_type",
            [this] {
                port_.post({this, &address_book_page_t::on_settings});
            }),
      page_size_(frame.application().surroundings().settings, layer_id_t::user, "kl.abook.items_per_page",
                 [this] {
                     port_.post({this, &address_book_page_t::on_settings});
                 }) {
    previous_.set_tooltip(tr("kl.abook.page.previous"));
    next_.set_tooltip(tr("kl.abook.page.next"));
    content_.add(grow(std::make_unique<panned_area_t>(
        row({}, tags_, upright_rule(), grow(column({}, filters_, notice_area_, grow(list_)))))));
    add(grow(dialogs_));
    dialogs_.on_open([this] { bar_.offer_forms(!dialogs_.has_form()); });
    dialogs_.on_close([this] {
        bar_.offer_forms(!dialogs_.has_form());
        add_waiting();
    });
    bar_.search().on_focus([this](bool has_it) { is_leaving_search_ &= has_it; });
    port_.open();
    query_ = {.sort_key = query_.sort_key, .sort_order = query_.sort_order, .page_size = page_size()};
    shown_look_ = look_.get();
    shown_book_ = books_.current();
    show_settings();
    watch_ = books_.watch({this, &address_book_page_t::on_news});
    ask_now();
    on_news(UINT32_MAX);
}

address_book_page_t::~address_book_page_t() {
    port_.close();
}

void address_book_page_t::on_shown() {
    dialogs_.has_dialog() ? dialogs_.grab_focus() : bar_.search().grab_focus();
}

void address_book_page_t::show_section(uint32_t number) {
    if (number == adding)
        add_waiting();
}

// What another page has handed over. A form that is open is finished first.
void address_book_page_t::add_waiting() {
    roster_items_t& items = frame_.computers().to_add;
    if (!items.empty() && !dialogs_.has_dialog())
        show_add_form(actions_, std::exchange(items, {}));
}

// What is there

void address_book_page_t::on_news(uint32_t news) {
    if (std::exchange(shown_book_, books_.current()) != books_.current()) { // with all of its entries
        entries_.leave_book();
        reset_filters();
    }
    if (news & (address_books_t::books_news | address_books_t::current_news))
        show_book();
    if (news & (address_books_t::tags_news | address_books_t::current_news)) // another book may have none
        tags_.show(books_.tag_tree());
    if (news & (address_books_t::entries_news | address_books_t::current_news))
        show_entries(news & address_books_t::page_news);
    show_notice();
}

void address_book_page_t::show_book() {
    const auto book = std::ranges::find(books_.books(), books_.current(), &vorlix::roster_t::book_id);
    const bool is_there = book != books_.books().end();
    bar_.show_book(is_there ? book->book_name : string_t(), is_there);
}

void address_book_page_t::show_entries(bool is_other_page) {
    const uint32_t pages = count_pages();
    if (query_.page >= pages && books_.has_answer()) // entries have gone
        return turn_to(pages - 1);
    roster_items_t items;
    for (const book_entry_t& entry : books_.entries())
        items.push_back(entry.item);
    entries_.show(items, look_.get());
    if (is_other_page)
        entries_.go_to_start();
    show_place();
    if (books_.has_answer() && std::exchange(is_leaving_search_, false))
        entries_.grab_focus();
}

uint32_t address_book_page_t::count_pages() const {
    const uint32_t size = std::max(query_.page_size, 1u);
    return std::max((books_.total() + size - 1) / size, 1u);
}

// At once, before the relay answers: the next click counts from there.
void address_book_page_t::show_place() {
    const uint32_t pages = count_pages();
    bar_.show_page(query_.page, pages);
    previous_.set_enabled(query_.page > 0);
    next_.set_enabled(query_.page + 1 < pages);
    pages_.set_visible(pages > 1);
}

void address_book_page_t::show_notice() {
    const bool has_books = !books_.books().empty();
    const bool is_there = books_.state() == address_books_t::state_t::there;
    string_t text;
    if (books_.state() == address_books_t::state_t::missing)
        text = books_.trouble();
    else if (!is_there)
        text = has_books ? string_t() : tr("kl.abook.dlg.waiting");
    else if (!has_books)
        text = tr("kl.abook.none");
    else if (books_.total() == 0 && books_.has_answer())
        text = tr(query_.text.is_empty() && query_.tags.is_empty() ? "kl.abook.empty"
                                                                   : "kl.abook.nothing_found");
    notice_.set_text(text);
    notice_area_.set_visible(!text.is_empty());
    new_book_.set_visible(is_there && !has_books);
    list_.set_visible(has_books);
}

// What is wanted

void address_book_page_t::ask(uint32_t delay_ms) {
    query_.page = 0;
    query_.tags = {};
    for (const string_t& tag : tags_.chosen())
        query_.tags.push(tag);
    filters_.show(tags_.chosen(), query_.text);
    show_place();
    ask_timer_.start(delay_ms);
}

void address_book_page_t::ask_now() {
    ask_timer_.stop();
    books_.show(query_);
}

void address_book_page_t::turn_to(uint32_t page) {
    query_.page = page;
    show_place();
    ask_now();
}

void address_book_page_t::reset_filters() {
    tags_.reset();
    bar_.search().set_text("");
    ask(0);
}

uint32_t address_book_page_t::page_size() const {
    constexpr uint32_t usual = 10;
    const uint32_t size = page_size_.get();
    return size == 0 ? usual : size;
}

// Another window may have changed them.
void address_book_page_t::on_settings() {
    const query_t before = query_;
    const uint32_t look = look_.get();
    query_.page_size = page_size();
    query_.page = std::min(query_.page, count_pages() - 1);
    if (look == rows && shown_look_ != rows) {
        query_.sort_key = list_key_;
        query_.sort_order = is_list_descending_;
    } else if (look != rows && shown_look_ == rows) { // tiles are in the order of their names
        query_.sort_key = query_.sort_order = 0;
    }
    shown_look_ = look;
    show_settings();
    if (query_ != before)
        ask_now();
    show_entries(false);
}

void address_book_page_t::show_settings() {
    bar_.show_size(query_.page_size);
    bar_.show_look(shown_look_);
    bar_.show_order(query_.sort_order == 1);
    titles_.set_visible(shown_look_ == rows);
    titles_.show_order(list_key_, is_list_descending_);
}

// Return calls the first one there. So it waits for the answer to what has just been typed.
void address_book_page_t::leave_search() {
    if (query_ != books_.query())
        ask_now();
    is_leaving_search_ = !books_.has_answer();
    if (!is_leaving_search_)
        entries_.grab_focus();
}

void address_book_page_t::set_order(uint32_t key, bool is_descending) {
    if (shown_look_ == rows) {
        list_key_ = key;
        is_list_descending_ = is_descending;
    }
    query_.sort_key = key;
    query_.sort_order = is_descending;
    show_settings();
    turn_to(0);
}

// Menus

std::vector<menu_item_t> address_book_page_t::book_items() {
    std::vector<menu_item_t> items;
    for (const vorlix::roster_t& book : books_.books())
        items.push_back({.text = book.book_name.is_empty() ? string_t("-") : book.book_name,
                         .chosen = [this, id = book.book_id] { books_.select(id); },
                         .is_on = [this, id = book.book_id] { return books_.current() == id; }});
    if (!items.empty())
        items.push_back({});
    items.push_back({.text = tr("kl.abook.menu.add"), .drawing = {"plus"}, .chosen = [this] {
                         show_new_book_form(actions_);
                     }});
    items.push_back({.text = tr("kl.abook.menu.manage"),
                     .drawing = {"gear"},
                     .chosen = [this] { show_books_form(actions_); },
                     .is_enabled = [this] { return !books_.books().empty(); }});
    return items;
}

std::vector<menu_item_t> address_book_page_t::order_items() {
    const auto item = [this](const char* text, bool is_descending) {
        const uint32_t key = shown_look_ == rows ? list_key_ : uint32_t{vorlix::roster_place_t::by_name};
        return menu_item_t{
            .text = tr(text),
            .chosen = [this, key, is_descending] { set_order(key, is_descending); },
            .is_on = [this, is_descending] { return (query_.sort_order == 1) == is_descending; }};
    };
    return {item("kl.abook.sort.ascending", false), item("kl.abook.sort.descending", true)};
}

std::vector<menu_item_t> address_book_page_t::look_items() {
    const auto item = [this](const char* text, uint32_t look) {
        return menu_item_t{.text = tr(text),
                           .chosen = [this, look] { look_.set(look); },
                           .is_on = [this, look] { return shown_look_ == look; }};
    };
    return {item("kl.abook.view.big_tiles", 0),
            item("kl.abook.view.small_tiles", 2),
            item("kl.abook.view.list", rows)};
}

std::vector<menu_item_t> address_book_page_t::size_items() {
    std::vector<menu_item_t> items;
    for (const uint32_t size : {10, 25, 50, 100, 250})
        items.push_back({.text = string_format("%u", size),
                         .chosen = [this, size] { page_size_.set(size); },
                         .is_on = [this, size] { return query_.page_size == size; }});
    return items;
}

// Tags

void address_book_page_t::remove_tag(const string_t& tag) {
    const auto counted = [this, tag, book = books_.current()](const string_t& trouble, uint32_t count) {
        if (books_.current() != book)
            return;
        if (!trouble.is_empty())
            actions_.tell(trouble);
        else if (count > 1)
            actions_.ask_about_book(string_format(runtime_format(tr("kl.abook.dlg.remove.tag")), count),
                                    [this, tag] { delete_tags(tag); });
        else
            delete_tags(tag);
    };
    books_.count_tagged(tag, actions_.while_there(counted));
}

void address_book_page_t::delete_tags(const string_t& tag) {
    string_array_t branch;
    for (const string_t& name : tag_branch(books_.tags(), tag))
        branch.push(name);
    books_.delete_tags(branch, actions_.while_there([this](const string_t& trouble) {
        if (!trouble.is_empty())
            actions_.tell(trouble);
    }));
}

} // namespace app
