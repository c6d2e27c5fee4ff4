#include "roster/book_change.h"

#include <algorithm>

#include "base/text/format.h"
#include "config/failure_text.h"
#include "net/relay_status.h"

namespace app {

using vorlix::roster_request_kind_t;
using vorlix::roster_request_t;
using vorlix::roster_response_t;
using enum vorlix::roster_request_kind_t;

namespace {

// What a request may take of its frame, and its answer of another one.
constexpr size_t max_bytes = 40000, max_entries = 1000;

size_t size_of(const roster_item_t& item) {
    return 20 + item.name.length() + item.alias.length() + item.address.length() + item.extra.length();
}

bool has_same_texts(const roster_item_t& a, const roster_item_t& b) {
    return a.name == b.name && a.cid == b.cid && a.alias == b.alias && a.address == b.address;
}

// Whether the relay holds what the request wanted for this item.
bool is_done(const roster_request_t& request, const roster_item_t& item, const roster_items_t& book) {
    const auto now = std::ranges::find(book, item.item_id, &roster_item_t::item_id);
    const bool is_there = now != book.end();
    const auto has_tag = [&](const string_t& tag) {
        return std::ranges::find(now->tags, tag) != now->tags.end();
    };
    switch (request.kind) {
    case add_multiple_roster_items:
        return std::ranges::any_of(book, [&](const auto& other) { return has_same_texts(item, other); });
    case update_roster_item:
        return is_there && has_same_texts(item, *now);
    case delete_multiple_roster_items:
        return !is_there;
    case move_multiple_roster_items: // to this book, where it may have another number
        return std::ranges::any_of(book, [&](const auto& other) { return is_same(item, other); });
    case tag_multiple_roster_items:
        return is_there && std::ranges::all_of(request.tag_names, has_tag);
    case untag_multiple_roster_items:
        return !is_there || std::ranges::none_of(request.tag_names, has_tag);
    default:
        return false;
    }
}

// The same for a request that isn't about single items.
bool is_done(const roster_request_t& request, const roster_items_t& book) {
    const auto is_unused = [&](const string_t& tag) {
        return std::ranges::none_of(book, [&](const roster_item_t& item) { return item.tags.contains(tag); });
    };
    return request.kind == rename_roster_tag ? is_unused(request.tag.tag_name)
                                             : std::ranges::all_of(request.tag_names, is_unused);
}

} // namespace

string_t trouble_text(const translations_t& texts, roster_request_kind_t kind, result_t result) {
    const bool is_about_names = kind == add_roster || kind == update_roster || kind == rename_roster_tag;
    if (result == vorlix_conflict && !is_about_names)
        return string_format(runtime_format(texts.translate_key("kl.abook.dlg.error.item")),
                             texts.translate_key("kl.abook.dlg.error.item.existing"));
    if (result == result_invalid_address)
        return "Failed to add address to address book (address invalid)";
    return failure_text(texts, result);
}

void book_change_t::add(const request_t& request) {
    parts_.push_back(std::make_shared<part_t>(part_t{request}));
}

void book_change_t::add_book(const string_t& name, std::vector<uint64_t> others) {
    const auto request = make_ref<roster_request_t>(add_roster);
    request->book.book_name = name;
    parts_.push_back(std::make_shared<part_t>(part_t{request, {}, std::move(others)}));
}

void book_change_t::add(const callable_t<request_t()>& make_request, const roster_items_t& items) {
    size_t size = max_bytes;
    for (const roster_item_t& item : items) {
        size += size_of(item);
        if (size > max_bytes || parts_.back()->items.size() == max_entries) {
            parts_.push_back(std::make_shared<part_t>(part_t{make_request()}));
            size = size_of(item);
        }
        const request_t& request = parts_.back()->request;
        const bool is_new = request->kind == add_multiple_roster_items || request->kind == update_roster_item;
        if (is_new && address_text(item).is_empty()) {
            fail(request->kind, result_invalid_address, item.name);
            outcome_.refused.push_back(item);
            continue;
        }
        parts_.back()->items.push_back(item);
        if (request->kind == add_multiple_roster_items)
            request->items.push(item);
        else if (request->kind == update_roster_item)
            request->item = item;
        else
            request->item_keys.push(item.item_id);
    }
    std::erase_if(parts_, [](const auto& part) { return part->items.empty(); });
}

void book_change_t::start() {
    open_ = parts_.size() + 1;
    for (const part_ptr_t& part : parts_)
        send(part);
    line_.post([self = shared_from_this()] { self->end_part(); });
}

void book_change_t::send(const part_ptr_t& part) {
    line_.ask(part->request,
              [self = shared_from_this(), part](result_t result, const roster_response_t& answer) {
                  if (book_line_t::is_lost(result))
                      self->look_up(part, result);
                  else
                      self->finish(part, result, answer);
              });
}

void book_change_t::finish(const part_ptr_t& part, result_t result, const roster_response_t& answer) {
    const roster_request_kind_t kind = part->request->kind;
    const bool deletes =
        kind == delete_roster || kind == delete_multiple_roster_items || kind == delete_multiple_roster_tags;
    const auto is_right = [&](result_t one) {
        return one.is_success() || (deletes && one == vorlix_not_found); // somebody was quicker
    };
    if (!is_right(result)) {
        for (const roster_item_t& item : part->items) {
            fail(kind, result, display_text(item));
            outcome_.refused.push_back(item);
        }
        if (part->items.empty())
            fail(kind, result, part->request->book.book_name);
    } else {
        size_t i = 0;
        for (const vorlix::roster_entry_result_t& entry : answer.results) {
            const string_t name = i < part->items.size() ? display_text(part->items[i]) : entry.entry_text;
            if (!is_right(entry.entry_status)) {
                fail(kind, entry.entry_status, name);
                if (i < part->items.size())
                    outcome_.refused.push_back(part->items[i]);
            }
            ++i;
        }
        if (kind == add_roster && !answer.books.is_empty())
            outcome_.new_book = answer.books.first().book_id;
    }
    end_part();
}

void book_change_t::end_part() {
    if (--open_ > 0)
        return;
    string_t& text = outcome_.trouble;
    for (const auto& [words, names] : troubles_) {
        text.append_separated(words, "\n\n");
        if (!names.is_empty())
            text += "\n" + names;
    }
    done_(outcome_);
}

void book_change_t::fail(roster_request_kind_t kind, result_t result, const string_t& name) {
    constexpr uint32_t max_names = 500; // bytes, in a dialog
    string_t& names = troubles_[trouble_text(texts_, kind, result)];
    if (names.length() < max_names)
        names.append_separated(names.length() + name.length() < max_names ? name : string_t("..."), ", ");
    else if (!names.ends_with("..."))
        names += ", ...";
}

void book_change_t::look_up(const part_ptr_t& part, result_t reason) {
    if (part->request->changed_books().is_empty()) {
        line_.ask(make_ref<roster_request_t>(get_rosters),
                  [self = shared_from_this(), part, reason](result_t result, const roster_response_t& now) {
                      if (self->ask_again(part, reason, result))
                          return;
                      const vorlix::roster_t& wanted = part->request->book;
                      const bool is_new = part->request->kind == add_roster;
                      const auto book = std::ranges::find_if(now.books, [&](const vorlix::roster_t& one) {
                          return is_new ? one.book_name == wanted.book_name &&
                                              std::ranges::count(part->other_books, one.book_id) == 0
                                        : one.book_id == wanted.book_id;
                      });
                      const bool is_there = book != now.books.end();
                      const bool is_done = part->request->kind == delete_roster
                                               ? !is_there
                                               : is_there && book->book_name == wanted.book_name;
                      roster_response_t judged;
                      if (is_done && is_there)
                          judged.books.push(*book);
                      self->finish(part, is_done ? result_t(vorlix_success) : reason, judged);
                  });
    } else {
        look_into(part, reason, std::make_shared<roster_items_t>());
    }
}

// Page by page, whatever the size of the book. Each page begins with the last item of the one before: where
// that isn't so, others have changed the book meanwhile, and an item may have slipped through.
void book_change_t::look_into(const part_ptr_t& part, result_t reason,
                              const std::shared_ptr<roster_items_t>& found) {
    const auto question = make_ref<roster_request_t>(get_roster_items, part->request->changed_books().last());
    question->query.query_arg1 = vorlix::roster_place_t::by_id;
    question->query.limit = vorlix::roster_query_t::max_limit;
    question->query.offset = static_cast<uint32_t>(found->size() - !found->empty());
    line_.ask(
        question,
        [self = shared_from_this(), part, reason, found](result_t result, const roster_response_t& now) {
            if (self->ask_again(part, reason, result))
                return;
            if (result.is_success() && !found->empty()) {
                if (now.items.is_empty() || now.items.first().item_id != found->back().item_id)
                    return self->look_up(part, reason);
                found->pop_back();
            }
            found->insert(found->end(), now.items.begin(), now.items.end());
            if (now.items.count() > 1 && found->size() < now.list_word)
                return self->look_into(part, reason, found);
            const result_t why = result.is_success() ? reason : result;
            roster_response_t judged;
            for (const roster_item_t& item : part->items) {
                const bool is_item_done = is_done(*part->request, item, *found);
                judged.results.push({item.item_id, is_item_done ? vorlix_success : why, {}});
            }
            const bool is_whole = !part->items.empty() || is_done(*part->request, *found);
            self->finish(part, is_whole ? result_t(vorlix_success) : why, judged);
        });
}

bool book_change_t::ask_again(const part_ptr_t& part, result_t reason, result_t answer) {
    if (answer == result_timeout)
        look_up(part, reason);
    else if (answer == result_closed || answer == result_relay_offline || vorlix::is_obstacle(answer))
        line_.when_there([self = shared_from_this(), part, reason] { self->look_up(part, reason); });
    else
        return false; // it tells, or refuses, as where the book has gone
    return true;
}

} // namespace app
