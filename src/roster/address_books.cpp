#include "roster/address_books.h"

#include <algorithm>

#include "base/text/ascii.h"
#include "base/text/display_text.h"
#include "base/text/parse.h"
#include "base/text/utf8.h"
#include "base/text/views.h"

namespace app {

using vorlix::roster_place_t;
using vorlix::roster_request_t;
using vorlix::roster_response_t;
using enum vorlix::roster_request_kind_t;

namespace {

// Among the books.
std::pair<string_t, uint64_t> place_of(const vorlix::roster_t& book) {
    return {ascii_to_lower(book.book_name), book.book_id};
}

// Windows show an ID in groups, and so it is copied and typed: the relay looks for it without them. Names may
// have blanks between numbers, too.
string_t searched_text(const string_t& typed) {
    const string_t text = view_trim(typed);
    const string_t plain = utf8_plain(text);
    uint32_t id = 0;
    return string_parse_uint32(plain, id) && format_thousands(id) == text ? plain : text;
}

} // namespace

address_books_t::address_books_t(lasting_sender_t& service, online_states_t& states, config_store_t& settings,
                                 const translations_t& texts, dispatcher_t& ui)
    : states_(states), texts_(texts), last_book_(settings, layer_id_t::user, "kl.abook.recent_id"),
      current_(last_book_.get()), sort_key_(settings, layer_id_t::user, "kl.abook.sort_key"),
      sort_order_(settings, layer_id_t::user, "kl.abook.sort_order"), query_{.sort_key = sort_key_.get(),
                                                                             .sort_order = sort_order_.get()},
      line_(service, ui, {this, &address_books_t::on_changed}) {}

std::unique_ptr<address_books_t::watch_t> address_books_t::watch(listener_t listener) {
    auto watch = std::unique_ptr<watch_t>(new watch_t(*this, std::move(listener)));
    watches_.push_back(watch.get());
    if (watches_.size() == 1)
        on_changed({});
    return watch;
}

address_books_t::watch_t::~watch_t() {
    std::erase(books_.watches_, this);
    if (!books_.watches_.empty())
        return;
    for (question_t* const question :
         {&books_.books_question_, &books_.entries_question_, &books_.tags_question_})
        books_.forget(*question);
    books_.watch_.reset();
}

void address_books_t::set_account(const blob_t& token) {
    line_.set_account(token);
    forget(books_question_);
    books_.clear();
    take_current(last_book_.get());
    set_state(state_t::asking);
    tell(books_news | current_news);
    ask_books();
}

void address_books_t::tell(uint32_t news) {
    for (const watch_t* const watch : std::vector(watches_)) { // each call may end some, or begin others
        if (std::ranges::count(watches_, watch) == 0)
            continue;
        const listener_t listener = watch->listener_;
        listener(news);
    }
}

// One question of each kind is on its way. What changes meanwhile is asked after it, or else constant changes
// would let nothing through.
void address_books_t::ask(question_t& question, const ref_ptr<roster_request_t>& request,
                          callable_t<void(const roster_response_t&)> take, callable_t<void()> ask_again) {
    question.is_stale = question.number != 0;
    if (question.is_stale || watches_.empty())
        return;
    question.number = line_.ask(
        request,
        [=, this, &question, kind = request->kind](result_t result, const roster_response_t& answer) {
            question.number = 0;
            const bool is_stale = std::exchange(question.is_stale, false);
            if (result.is_success()) {
                take(answer);
                // Another question has failed, and the relay answers again. While there are no entries, their
                // trouble stays: the book would look empty.
                if (state_ == state_t::missing && has_answer())
                    ask_books();
            } else if (result == vorlix_not_found) { // the book has gone
                ask_books();
            } else if (result != result_closed) { // else news follow, of the next service or connection
                set_state(state_t::missing, trouble_text(texts_, kind, result));
            }
            if (question.number != 0)
                question.is_stale |= is_stale; // the rest of a page: all of it is asked again after that
            else if (is_stale || result == result_timeout)
                ask_again();
        });
}

void address_books_t::forget(question_t& question) {
    line_.drop(question.number);
    question = {};
}

void address_books_t::set_state(state_t state, const string_t& trouble) {
    if (state == state_ && trouble == trouble_)
        return;
    state_ = state;
    trouble_ = trouble;
    tell(state_news);
}

void address_books_t::on_changed(const array_t<uint64_t>& books) {
    ask_books(); // one of these may be new, or have another name
    if (books.is_empty() || books.contains(current_) || state_ == state_t::missing) {
        ask_entries();
        ask_tags();
    }
}

void address_books_t::refresh(const array_t<uint64_t>& books) {
    if (books.is_empty())
        ask_books();
    if (books.contains(current_)) {
        ask_entries();
        ask_tags();
    }
}

// The list of books

void address_books_t::ask_books() {
    ask(books_question_,
        make_ref<roster_request_t>(get_rosters),
        {this, &address_books_t::take_books},
        {this, &address_books_t::ask_books});
}

void address_books_t::take_books(const roster_response_t& answer) {
    std::vector<vorlix::roster_t> books(answer.books.begin(), answer.books.end());
    std::ranges::sort(books, {}, place_of);
    uint32_t news = books != books_ ? uint32_t{books_news} : 0;
    books_ = std::move(books);
    if (std::ranges::count(books_, current_, &vorlix::roster_t::book_id) == 0) {
        take_current(books_.empty() ? 0 : books_.front().book_id);
        news |= current_news;
    }
    if (news != 0)
        tell(news);
    set_state(state_t::there);
}

void address_books_t::select(uint64_t book) {
    if (book == current_)
        return;
    last_book_.set(book);
    take_current(book);
    tell(current_news);
}

void address_books_t::take_current(uint64_t book) {
    current_ = book;
    query_.page = 0;
    query_.tags.clear();
    watch_.reset();
    watched_.clear();
    entries_.clear();
    answered_.reset();
    total_ = 0;
    tags_.clear();
    tag_tree_ = {};
    forget(entries_question_);
    forget(tags_question_);
    ask_entries();
    ask_tags();
}

// Its entries

void address_books_t::show(const query_t& query) {
    query_ = query;
    query_.page_size = std::max(query.page_size, 1u);
    sort_key_.set_if_new(query.sort_key);
    sort_order_.set_if_new(query.sort_order);
    forget(entries_question_); // its answer would come too late
    ask_entries();
}

void address_books_t::ask_entries() {
    ask_page({});
}

// A page may take several frames.
void address_books_t::ask_page(const std::vector<book_entry_t>& begun) {
    if (current_ == 0)
        return;
    const auto request = make_ref<roster_request_t>(get_roster_items, current_);
    vorlix::roster_query_t& query = request->query;
    const auto count = static_cast<uint32_t>(begun.size());
    query.query_flags |= vorlix::roster_query_t::exact_limit;
    query.filter_text = searched_text(query_.text);
    for (const string_t& tag : query_.tags)
        query.filter_tags.push(tag);
    query.query_arg1 = static_cast<uint8_t>(query_.sort_key);
    query.query_arg2 = static_cast<uint8_t>(query_.sort_order);
    query.offset = query_.page * query_.page_size + count;
    query.limit = query_.page_size - count;
    const auto take = [this, begun](const roster_response_t& answer) {
        std::vector<book_entry_t> page = begun;
        for (const roster_item_t& item : answer.items)
            page.push_back({item});
        total_ = answer.list_word;
        const uint64_t end = uint64_t(query_.page) * query_.page_size + page.size();
        if (!answer.items.is_empty() && page.size() < query_.page_size && end < total_)
            ask_page(page);
        else
            take_page(std::move(page));
    };
    ask(entries_question_, request, take, {this, &address_books_t::ask_entries});
}

void address_books_t::take_page(std::vector<book_entry_t> page) {
    std::map<uint32_t, presence_t> known;
    for (const book_entry_t& entry : entries_)
        known[entry.item.cid] = entry.state;
    for (book_entry_t& entry : page)
        entry.state = known[entry.item.cid];
    entries_ = std::move(page);
    sort_entries();
    watch_entries();
    const bool is_other = !has_answer();
    answered_.emplace(current_, query_);
    tell(is_other ? entries_news | page_news : uint32_t{entries_news});
}

void address_books_t::watch_entries() {
    std::vector<uint32_t> ids;
    for (const book_entry_t& entry : entries_) {
        if (entry.item.cid != 0)
            ids.push_back(entry.item.cid);
    }
    std::ranges::sort(ids);
    if (watch_ && ids == watched_)
        return;
    watched_ = ids;
    watch_ = states_.watch(ids, [this](const online_states_t::found_t& found) {
        for (book_entry_t& entry : entries_) {
            if (const auto state = found.find(entry.item.cid); state != found.end())
                entry.state = state->second;
        }
        if (query_.sort_key == roster_place_t::by_state)
            sort_entries();
        tell(entries_news);
    });
}

// As the relay does, where it knows how.
void address_books_t::sort_entries() {
    if (query_.sort_key >= roster_place_t::no_order)
        return;
    std::vector<std::pair<roster_place_t, book_entry_t>> sorted;
    for (book_entry_t& entry : entries_) {
        const roster_place_t place(
            entry.item, static_cast<uint8_t>(query_.sort_key), static_cast<uint32_t>(entry.state));
        sorted.emplace_back(place, std::move(entry));
    }
    std::ranges::sort(sorted, {}, [](const auto& entry) -> const roster_place_t& { return entry.first; });
    if (query_.sort_order == 1)
        std::ranges::reverse(sorted);
    std::ranges::transform(sorted, entries_.begin(), [](auto& entry) { return std::move(entry.second); });
}

void address_books_t::ask_tags() {
    if (current_ == 0)
        return;
    const auto take = [this](const roster_response_t& answer) {
        if (answer.tags == tags_)
            return;
        tags_ = answer.tags;
        tag_tree_ = make_tag_tree(tags_);
        tell(tags_news);
    };
    ask(tags_question_,
        make_ref<roster_request_t>(get_roster_tags, current_),
        take,
        {this, &address_books_t::ask_tags});
}

void address_books_t::count_tagged(const string_t& tag, callable_t<void(const string_t&, uint32_t)> told) {
    const auto request = make_ref<roster_request_t>(get_roster_items, current_);
    request->query.filter_tags.push(tag);
    request->query.limit = 1;
    line_.ask(request, [this, told = std::move(told)](result_t result, const roster_response_t& answer) {
        told(result.is_success() ? string_t() : trouble_text(texts_, get_roster_items, result),
             answer.list_word);
    });
}

// Changes

void address_books_t::add_book(const string_t& name,
                               callable_t<void(const string_t& trouble, uint64_t book)> done) {
    const auto change = std::make_shared<book_change_t>(
        line_, texts_, [this, name, done](const book_change_t::outcome_t& outcome) {
            const uint64_t book = outcome.new_book;
            if (book != 0 && std::ranges::count(books_, book, &vorlix::roster_t::book_id) == 0) {
                const vorlix::roster_t added{book, name}; // its user goes on with it at once
                books_.insert(std::ranges::lower_bound(books_, place_of(added), {}, place_of), added);
                tell(books_news);
            }
            refresh({});
            done(outcome.trouble, book);
        });
    std::vector<uint64_t> others;
    for (const vorlix::roster_t& book : books_)
        others.push_back(book.book_id);
    change->add_book(name, others);
    change->start();
}

std::shared_ptr<book_change_t> address_books_t::make_change(const array_t<uint64_t>& books,
                                                            items_done_t done) {
    return std::make_shared<book_change_t>(
        line_, texts_, [this, books, done](const book_change_t::outcome_t& outcome) {
            refresh(books);
            done(outcome.trouble, outcome.refused);
        });
}
std::shared_ptr<book_change_t> address_books_t::make_change(const array_t<uint64_t>& books, done_t done) {
    return make_change(
        books, items_done_t([done](const string_t& trouble, const roster_items_t&) { done(trouble); }));
}

void address_books_t::rename_books(const std::vector<vorlix::roster_t>& books, done_t done) {
    const auto change = make_change({}, std::move(done));
    for (const vorlix::roster_t& book : books) {
        const auto request = make_ref<roster_request_t>(update_roster);
        request->book = book;
        change->add(request);
    }
    change->start();
}

void address_books_t::delete_books(const std::vector<uint64_t>& books, done_t done) {
    const auto change = make_change({}, std::move(done));
    for (const uint64_t book : books)
        change->add(make_ref<roster_request_t>(delete_roster, book));
    change->start();
}

void address_books_t::add(uint64_t book, const roster_items_t& items, items_done_t done) {
    const auto change = make_change({book}, std::move(done));
    change->add([book] { return make_ref<roster_request_t>(add_multiple_roster_items, book); }, items);
    change->start();
}

void address_books_t::update(const roster_item_t& item, done_t done) {
    change_items(update_roster_item, {item}, {}, std::move(done));
}

void address_books_t::remove(const roster_items_t& items, done_t done) {
    change_items(delete_multiple_roster_items, items, {}, std::move(done));
}

void address_books_t::move(const roster_items_t& items, uint64_t book, items_done_t done) {
    const auto change = make_change({current_, book}, std::move(done));
    change->add(
        [this, book] {
            const auto request = make_ref<roster_request_t>(move_multiple_roster_items);
            request->source_book = current_;
            request->target_book = book;
            return request;
        },
        items);
    change->start();
}

void address_books_t::tag(const roster_items_t& items, const string_array_t& tags, done_t done) {
    change_items(tag_multiple_roster_items, items, tags, std::move(done));
}

void address_books_t::untag(const roster_items_t& items, const string_array_t& tags, done_t done) {
    change_items(untag_multiple_roster_items, items, tags, std::move(done));
}

void address_books_t::change_items(kind_t kind, const roster_items_t& items, const string_array_t& tags,
                                   done_t done) {
    const auto change = make_change({current_}, std::move(done));
    change->add(
        [&] {
            const auto request = make_ref<roster_request_t>(kind, current_);
            for (const string_t& tag : tags)
                request->tag_names.push(tag);
            return request;
        },
        items);
    change->start();
}

void address_books_t::rename_tag(const string_t& old_name, const string_t& new_name, done_t done) {
    const auto change = make_change({current_}, std::move(done));
    const auto request = make_ref<roster_request_t>(rename_roster_tag, current_);
    request->tag.tag_name = old_name;
    request->new_tag_name = new_name;
    change->add(request);
    change->start();
}

void address_books_t::delete_tags(const string_array_t& tags, done_t done) {
    const auto change = make_change({current_}, std::move(done));
    const auto request = make_ref<roster_request_t>(delete_multiple_roster_tags, current_);
    for (const string_t& tag : tags)
        request->tag_names.push(tag);
    change->add(request);
    change->start();
}

} // namespace app
