#pragma once

#include <optional>

#include "config/setting.h"
#include "roster/book_change.h"
#include "roster/online_states.h"
#include "roster/tag_tree.h"

namespace app {

struct book_entry_t {
    roster_item_t item;
    presence_t state = presence_t::unknown;
};

// The address books on the relay network, for windows, on their thread. One of them is the current one, and
// one page of it is here.
//
//   watch_ = books.watch({this, &page_t::update});   while it lives, the relay is asked
//   books.show({.text = "office"});                  entries(), soon
//   books.remove(selected(), [this](const string_t& trouble) { ... });
//
// A change shows once the relay has agreed.
class address_books_t {
public:
    enum news_t : uint32_t {
        state_news = 1,
        books_news = 2,
        current_news = 4,
        entries_news = 8,
        tags_news = 16,
        page_news = 32, // with entries_news: the first answer to another question
    };
    using listener_t = callable_t<void(uint32_t news)>; // several bits

    // A process has one, whose windows share it.
    address_books_t(lasting_sender_t& service, online_states_t& states, config_store_t& settings,
                    const translations_t& texts, dispatcher_t& ui);

    class watch_t {
    public:
        ~watch_t();
        watch_t(const watch_t&) = delete;
        watch_t& operator=(const watch_t&) = delete;

    private:
        friend class address_books_t;
        watch_t(address_books_t& books, listener_t listener)
            : books_(books), listener_(std::move(listener)) {}
        address_books_t& books_;
        const listener_t listener_;
    };
    // What others have asked for is there already. It hears what changes.
    [[nodiscard]] std::unique_ptr<watch_t> watch(listener_t listener);
    void set_account(const blob_t& token); // whose books they are; without one they are the computer's
    void renew_account(const blob_t& token) { line_.set_account(token); } // the same one's new token

    enum class state_t : uint8_t { asking, there, missing };
    state_t state() const { return state_; }
    const string_t& trouble() const { return trouble_; } // why they are missing, in words

    const std::vector<vorlix::roster_t>& books() const { return books_; } // by name
    uint64_t current() const { return current_; }                         // 0: there is none
    void select(uint64_t book); // with its first page, whatever the tags

    struct query_t {
        string_t text = {};       // in ID, alias, address or name
        string_array_t tags = {}; // the entry has them all, or some below each
        uint32_t sort_key = 0;    // see vorlix::roster_place_t
        uint32_t sort_order = 0;  // 1: the last come first
        uint32_t page = 0;
        uint32_t page_size = 10;

        friend bool operator==(const query_t&, const query_t&) = default;
    };
    const query_t& query() const { return query_; } // at first in the order that the user had last
    void show(const query_t& query);

    const std::vector<book_entry_t>& entries() const { return entries_; }        // the page
    bool has_answer() const { return answered_ == std::pair(current_, query_); } // else it's that of before
    uint32_t total() const { return total_; }                                    // on all pages
    const array_t<vorlix::roster_tag_t>& tags() const { return tags_; }          // of the whole book
    const tag_node_t& tag_tree() const { return tag_tree_; }

    // In how many entries of the book the tag is, or one below it.
    void count_tagged(const string_t& tag, callable_t<void(const string_t& trouble, uint32_t count)> told);

    // What has failed comes in words; "" when all is done. Where a connection breaks, the answer may have to
    // wait for the next one.
    using done_t = callable_t<void(const string_t& trouble)>;
    void add_book(const string_t& name, callable_t<void(const string_t& trouble, uint64_t book)> done);
    void rename_books(const std::vector<vorlix::roster_t>& books, done_t done); // each with its new name
    void delete_books(const std::vector<uint64_t>& books, done_t done);
    // It may have refused some of them only.
    using items_done_t = callable_t<void(const string_t& trouble, const roster_items_t& refused)>;
    void add(uint64_t book, const roster_items_t& items, items_done_t done);
    // The rest is for the current book.
    void update(const roster_item_t& item, done_t done); // by its item_id; tags stay
    void remove(const roster_items_t& items, done_t done);
    void move(const roster_items_t& items, uint64_t book, items_done_t done);
    void tag(const roster_items_t& items, const string_array_t& tags, done_t done);
    void untag(const roster_items_t& items, const string_array_t& tags, done_t done);
    void rename_tag(const string_t& old_name, const string_t& new_name, done_t done);
    void delete_tags(const string_array_t& tags, done_t done);

private:
    using kind_t = vorlix::roster_request_kind_t;

    struct question_t {
        uint32_t number = 0;   // 0: it is answered
        bool is_stale = false; // something has changed meanwhile: ask again
    };

    void on_changed(const array_t<uint64_t>& books);
    void refresh(const array_t<uint64_t>& books);
    void ask(question_t& question, const ref_ptr<vorlix::roster_request_t>& request,
             callable_t<void(const vorlix::roster_response_t&)> take, callable_t<void()> ask_again);
    void forget(question_t& question);
    void set_state(state_t state, const string_t& trouble = {});
    void ask_books();
    void take_books(const vorlix::roster_response_t& answer);
    void take_current(uint64_t book);
    void ask_entries();
    void ask_page(const std::vector<book_entry_t>& begun);
    void take_page(std::vector<book_entry_t> page);
    void watch_entries();
    void sort_entries();
    void ask_tags();
    void tell(uint32_t news);

    std::shared_ptr<book_change_t> make_change(const array_t<uint64_t>& books, items_done_t done);
    std::shared_ptr<book_change_t> make_change(const array_t<uint64_t>& books, done_t done);
    void change_items(kind_t kind, const roster_items_t& items, const string_array_t& tags, done_t done);

    online_states_t& states_;
    const translations_t& texts_;
    std::vector<watch_t*> watches_;

    state_t state_ = state_t::asking;
    string_t trouble_;
    std::vector<vorlix::roster_t> books_;
    setting_t<uint64_t> last_book_;
    uint64_t current_;
    setting_t<uint32_t> sort_key_, sort_order_;
    query_t query_;
    std::vector<book_entry_t> entries_;
    std::optional<std::pair<uint64_t, query_t>> answered_; // by them
    std::vector<uint32_t> watched_;
    std::unique_ptr<online_states_t::watch_t> watch_;
    uint32_t total_ = 0;
    array_t<vorlix::roster_tag_t> tags_;
    tag_node_t tag_tree_;
    question_t books_question_, entries_question_, tags_question_;

    book_line_t line_;
};

} // namespace app
