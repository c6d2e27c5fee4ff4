#include <algorithm>

#include "ui/roster/book_form.h"
#include "ui/roster/typed_entries.h"
#include "ui/toolkit/menu_field.h"
#include "ui/toolkit/texts.h"

namespace app {

namespace {

// A book, addresses and names: of computers that come into a book, or move from the current one into another.
class entry_form_t final : public book_form_t {
public:
    entry_form_t(entry_actions_t& of, bool moves, const roster_items_t& items)
        : book_form_t(of, {.title = moves ? "kl.abook.menu.move" : "kl.abook.menu.add_item"}), moves_(moves),
          given_(items), watch_(books().watch([this](uint32_t news) {
              if (moves_ && (news & address_books_t::current_news))
                  return end_with_book();
              if (news & address_books_t::books_news)
                  show_book();
          })) {
        addresses_.set_text(joined_addresses(items));
        names_.set_text(joined_names(items));
        set_fields(grid({},
                        aligned(1, 0.5, label(tr("kl.menu.address_book"))),
                        grow(book_field_),
                        aligned(1, 0.5, label(tr("kl.abook.dlg.new_addr"))),
                        grow(addresses_),
                        aligned(1, 0.5, label(tr("kl.abook.dlg.new_name"))),
                        grow(names_)));
        connect(addresses_);
        connect(names_);
        book_ = moves_ ? 0 : books().current();
        show_book();
    }
    void grab_focus() override {
        const bool has_no_book =
            books().books().empty() && books().state() == address_books_t::state_t::there;
        if (moves_ || has_no_book)
            book_field_.grab_focus();
        else
            addresses_.grab_focus();
    }

private:
    std::vector<vorlix::roster_t> choices() const { // a move leads to another one
        std::vector<vorlix::roster_t> found = books().books();
        if (moves_)
            std::erase_if(found, [this](const auto& book) { return book.book_id == books().current(); });
        return found;
    }
    bool is_there(uint64_t book) const {
        return std::ranges::count(choices(), book, &vorlix::roster_t::book_id) != 0;
    }
    void show_book() {
        const std::vector<vorlix::roster_t> all = choices();
        if (!is_there(book_) && !has_been_there_) // the list has only come now
            book_ = is_there(books().current()) ? books().current() : all.empty() ? 0 : all.front().book_id;
        const auto found = std::ranges::find(all, book_, &vorlix::roster_t::book_id);
        has_been_there_ |= found != all.end(); // if it has gone, he chooses another one himself
        book_field_.show({"phone_book"},
                         found != all.end() ? found->book_name
                         : all.empty()      ? tr("kl.abook.none")
                                            : string_t("-"));
        check();
    }
    std::vector<menu_item_t> menu() {
        std::vector<menu_item_t> items;
        for (const vorlix::roster_t& book : choices())
            items.push_back({.text = book.book_name.is_empty() ? string_t("-") : book.book_name,
                             .chosen =
                                 [this, id = book.book_id] {
                                     book_ = id;
                                     show_book();
                                 },
                             .is_on = [this, id = book.book_id] { return book_ == id; }});
        items.push_back({});
        items.push_back({.text = tr("kl.abook.menu.add"), .drawing = {"plus"}, .chosen = [this] {
                             show_new_book_form(of_, while_there([this](uint64_t book) {
                                                    book_ = book;
                                                    show_book();
                                                    addresses_.grab_focus();
                                                    if (!moves_)
                                                        books().select(book);
                                                }));
                         }});
        return items;
    }

    bool is_complete() const override { return is_there(book_) && !addresses_.text().is_empty(); }
    void send() override {
        const typed_entries_t typed(given_, addresses_.text(), names_.text());
        if (!typed.wrong.is_empty())
            return answer()(tr("kl.dlg.closed.invalid_addr.message") + "\n" + typed.wrong);
        const auto done = while_there([this](const string_t& trouble, const roster_items_t& refused) {
            if (moves_) {
                std::erase_if(items_, [&](const roster_item_t& item) {
                    return std::ranges::count(refused, item.item_id, &roster_item_t::item_id) != 0;
                });
                of_.forget(items_);
            }
            if (!trouble.is_empty()) { // the others are there
                given_ = refused;
                addresses_.set_text(joined_addresses(refused));
                names_.set_text(joined_names(refused));
            }
            answer()(trouble);
        });
        find_ids(typed.items, [this, done](const roster_items_t& items) {
            if (moves_)
                update_and_move(items, done);
            else
                books().add(book_, items, done);
        });
    }

    // By it a computer is shown as online. Where the relay doesn't tell it, the alias has to do. What moves
    // keeps what it has: that book may hold the same computer by its ID, too.
    void find_ids(const roster_items_t& items, callable_t<void(const roster_items_t&)> then) {
        items_ = items;
        questions_.clear();
        open_ = 1;
        const auto end_one = [this, then = std::move(then)] {
            if (--open_ == 0)
                then(items_);
        };
        for (size_t i = 0; i < items.size(); ++i) {
            const auto is_it = [&item = items[i]](const roster_item_t& given) {
                return item.item_id != 0 && item.item_id == given.item_id && item.alias == given.alias;
            };
            if (items[i].alias.is_empty() || items[i].cid != 0 || std::ranges::any_of(given_, is_it))
                continue;
            ++open_;
            questions_.push_back(of_.frame.computers().addresses.look_up(
                items[i].alias, [this, i, end_one](result_t result, const vorlix::connect_target_t& who) {
                    if (result.is_success())
                        items_[i].cid = who.id;
                    end_one();
                }));
        }
        end_one();
    }

    // What he has changed on the way. Those that he has written here as well come into the other book, too.
    void update_and_move(const roster_items_t& items, const address_books_t::items_done_t& done) {
        const auto changed = std::ranges::find_if(items, [this](const roster_item_t& item) {
            return item.item_id != 0 && std::ranges::count(given_, item) == 0;
        });
        if (changed != items.end())
            return books().update(*changed,
                                  while_there([this, items, done, now = *changed](const string_t& trouble) {
                                      if (!trouble.is_empty())
                                          return answer()(trouble);
                                      *std::ranges::find(given_, now.item_id, &roster_item_t::item_id) = now;
                                      update_and_move(items, done);
                                  }));
        roster_items_t moved, added;
        for (const roster_item_t& item : items)
            (item.item_id != 0 ? moved : added).push_back(item);
        books().move(
            moved, book_, while_there([this, added, done](const string_t& trouble, const auto& refused) {
                if (trouble.is_empty() && !added.empty())
                    return books().add(book_, added, done);
                roster_items_t left = refused;
                left.insert(left.end(), added.begin(), added.end()); // which haven't got there, either
                done(trouble, left);
            }));
    }

    const bool moves_;
    roster_items_t given_, items_;
    size_t open_ = 0;
    std::vector<std::unique_ptr<addresses_t::question_t>> questions_;
    uint64_t book_ = 0;
    bool has_been_there_ = false; // that book
    menu_field_t book_field_{{}, {this, &entry_form_t::menu}};
    entry_t addresses_, names_;
    std::unique_ptr<address_books_t::watch_t> watch_;
};

} // namespace

void show_add_form(entry_actions_t& of, const roster_items_t& items) {
    roster_items_t fresh = items;
    for (roster_item_t& item : fresh)
        item.item_id = 0;
    of.dialogs.show_dialog(std::make_unique<entry_form_t>(of, false, fresh));
}

void show_move_form(entry_actions_t& of, const roster_items_t& items) {
    of.dialogs.show_dialog(std::make_unique<entry_form_t>(of, true, items));
}

} // namespace app
