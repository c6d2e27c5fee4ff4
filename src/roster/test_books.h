#pragma once

#include <algorithm>
#include <map>
#include <vector>

#include "base/system/random.h"
#include "base/text/format.h"
#include "relay/packets/roster.h"

// For tests only: address books as a relay keeps them. The small relay does, and so do tests of windows that
// have none.
namespace vorlix::test_books {

// What lists may take of an answer, which is one frame.
constexpr uint32_t list_room = 60000;
constexpr uint32_t max_keys = 4000;
constexpr uint32_t max_books = 100;
constexpr uint32_t max_items = 10000; // in one book

struct book_t {
    roster_t head;
    array_t<roster_item_t> items; // each with its tags

    void fields(record_io_t& io) {
        io.u64(head.book_id).string(head.book_name).list(items, [&](roster_item_t& item) {
            io.u64(item.item_id).record(item).list(item.tags);
        });
    }
};

struct account_t {
    array_t<book_t> books;

    const book_t* find(uint64_t id) const {
        const auto found = std::find_if(
            books.begin(), books.end(), [&](const book_t& book) { return book.head.book_id == id; });
        return found == books.end() ? nullptr : &*found;
    }
    book_t* find(uint64_t id) { return const_cast<book_t*>(std::as_const(*this).find(id)); }
    void fields(record_io_t& io) { io.list(books); }
};

inline uint32_t size_of(const roster_item_t& item) {
    uint32_t size =
        32 + item.name.length() + item.alias.length() + item.address.length() + item.extra.length();
    for (const string_t& tag : item.tags)
        size += 4 + tag.length();
    return size;
}

inline bool is_same_computer(const roster_item_t& a, const roster_item_t& b) {
    if (a.cid != 0 && b.cid != 0)
        return a.cid == b.cid;
    if (!a.alias.is_empty())
        return a.alias == b.alias;
    return a.address.is_empty() ? a.name == b.name : a.address == b.address;
}

inline roster_item_t* find(book_t& book, uint64_t id) {
    const auto found = std::find_if(
        book.items.begin(), book.items.end(), [&](const roster_item_t& item) { return item.item_id == id; });
    return found == book.items.end() ? nullptr : &*found;
}

inline result_t check(const book_t& book, const roster_item_t& fresh) { // before it comes in, or changes
    for (const roster_item_t& item : book.items) {
        if (item.item_id != fresh.item_id && is_same_computer(fresh, item))
            return vorlix_conflict;
    }
    return size_of(fresh) > list_room || book.items.count() >= max_items ? vorlix_roster_limit
                                                                         : vorlix_success;
}

inline result_t add_item(book_t& book, roster_item_t item, uint64_t& id) {
    const result_t result = check(book, item);
    if (result.is_success()) {
        id = item.item_id = random_u64();
        book.items.push(std::move(item));
    }
    return result;
}

inline result_t move_item(book_t& source, book_t& target, uint64_t id) {
    const roster_item_t* const item = find(source, id);
    if (!item)
        return vorlix_not_found;
    const result_t result = check(target, *item);
    if (result.is_success() && &source != &target) {
        target.items.push(*item);
        source.items.erase(static_cast<uint32_t>(item - source.items.data()));
    }
    return result;
}

inline result_t add_tag(roster_item_t& item, const string_t& tag) {
    if (item.tags.contains(tag))
        return vorlix_success;
    if (tag.is_empty() || size_of(item) + tag.length() > list_room)
        return vorlix_roster_limit;
    item.tags.push(tag);
    return vorlix_success;
}

inline result_t rename_tag(roster_item_t& item, const string_t& old_tag, const string_t& new_tag) {
    return item.tags.remove(old_tag) ? add_tag(item, new_tag) : vorlix_not_found;
}

template <class Change>
result_t change_all(book_t& book, Change&& change) { // fails when it does for each
    result_t result = vorlix_not_found;
    for (roster_item_t& item : book.items) {
        if (change(item) == vorlix_success)
            result = vorlix_success;
    }
    return result;
}

inline string_t lower(string_t text) { // "Ö", too
    text.to_lower();
    return text;
}

inline bool matches(const roster_item_t& item, const roster_query_t& query) {
    const string_t text = lower(query.filter_text);
    const auto has_text = [&](const string_t& field) {
        return text.is_empty() || lower(field).find(text) != string_t::not_found;
    };
    const auto has_tag = [&](const string_t& wanted) { // or one below it
        return std::any_of(item.tags.begin(), item.tags.end(), [&](const string_t& tag) {
            return tag == wanted || tag.starts_with(wanted + "/");
        });
    };
    return (has_text(string_format("%u", item.cid)) || has_text(item.alias) || has_text(item.address) ||
            has_text(item.name)) &&
           std::all_of(query.filter_tags.begin(), query.filter_tags.end(), has_tag);
}

template <class State>
void list_items(const book_t& book, const roster_query_t& query, State&& state_of,
                roster_response_t& answer) {
    std::vector<std::pair<roster_place_t, const roster_item_t*>> found;
    for (const roster_item_t& item : book.items) {
        if (matches(item, query))
            found.emplace_back(roster_place_t(item, query.query_arg1, state_of(item)), &item);
    }
    if (query.query_flags & roster_query_t::has_arguments && query.query_arg1 < roster_place_t::no_order) {
        std::ranges::sort(found);
        if (query.query_arg2 == 1)
            std::ranges::reverse(found);
    }
    answer.list_flags = roster_response_t::has_tags;
    answer.list_word = static_cast<uint32_t>(found.size());
    uint32_t room = list_room;
    for (size_t i = query.offset; i < found.size(); ++i) {
        const roster_item_t& item = *found[i].second;
        if (size_of(item) > room || (query.limit != 0 && answer.items.count() == query.limit))
            return;
        room -= size_of(answer.items.push(item));
    }
}

inline void list_tags(const book_t& book, roster_response_t& answer) {
    std::map<string_t, uint32_t> counts;
    for (const roster_item_t& item : book.items) {
        for (const string_t& tag : item.tags)
            ++counts[tag];
    }
    uint32_t room = list_room;
    for (const auto& [tag, count] : counts) {
        const uint32_t size = 8 + tag.length();
        if (size > room)
            return;
        room -= size;
        answer.tags.push({tag, count});
    }
}

inline result_t change_books(account_t& account, const roster_request_t& request, roster_response_t& answer) {
    using enum roster_request_kind_t;
    if (request.kind == add_roster) {
        if (account.books.count() >= max_books || request.book.book_name.length() > list_room / max_books)
            return vorlix_roster_limit;
        answer.books.push(account.books.push({{random_u64(), request.book.book_name}, {}}).head);
        return vorlix_success;
    }

    book_t* const book =
        account.find(request.kind == move_multiple_roster_items ? request.source_book : request.book.book_id);
    if (!book)
        return vorlix_not_found;
    uint32_t results_size = 0;
    for (const string_t& name : request.tag_names)
        results_size += 13 + name.length();
    if (request.item_keys.count() > max_keys || request.items.count() > max_keys || results_size > list_room)
        return vorlix_roster_limit;
    const auto for_each_item = [&](auto&& change) {
        for (const uint64_t key : request.item_keys) {
            roster_item_t* const item = find(*book, key);
            answer.results.push({key, item ? change(*item) : result_t(vorlix_not_found), {}});
        }
        return result_t(vorlix_success);
    };
    roster_item_t* const item = find(*book, request.item.item_id);
    const string_t& tag = request.tag.tag_name;

    switch (request.kind) {
    case delete_roster:
        account.books.erase(static_cast<uint32_t>(book - account.books.data()));
        return vorlix_success;
    case update_roster:
        if (request.book.book_name.length() > list_room / max_books)
            return vorlix_roster_limit;
        book->head.book_name = request.book.book_name;
        return vorlix_success;
    case add_roster_item:
        return add_item(*book, request.item, answer.items.push({}).item_id);
    case delete_roster_item:
        if (!item)
            return vorlix_not_found;
        book->items.erase(static_cast<uint32_t>(item - book->items.data()));
        return vorlix_success;
    case update_roster_item: {
        if (!item)
            return vorlix_not_found;
        roster_item_t changed = request.item;
        changed.tags = item->tags;
        const result_t result = check(*book, changed);
        if (result.is_success())
            *item = std::move(changed);
        return result;
    }
    case tag_roster_item:
        return item ? add_tag(*item, tag) : vorlix_not_found;
    case untag_roster_item:
        return item && item->tags.remove(tag) ? vorlix_success : vorlix_not_found;
    case delete_roster_tag:
        return change_all(*book, [&](roster_item_t& tagged) {
            return tagged.tags.remove(tag) ? vorlix_success : vorlix_not_found;
        });
    case rename_roster_tag:
        return change_all(
            *book, [&](roster_item_t& tagged) { return rename_tag(tagged, tag, request.new_tag_name); });
    case add_multiple_roster_items:
        for (const roster_item_t& fresh : request.items) {
            roster_entry_result_t& result = answer.results.push({});
            result.entry_status = add_item(*book, fresh, result.entry_key);
        }
        return vorlix_success;
    case delete_multiple_roster_items:
        return for_each_item([&](roster_item_t& gone) {
            book->items.erase(static_cast<uint32_t>(&gone - book->items.data()));
            return vorlix_success;
        });
    case move_multiple_roster_items: {
        book_t* const target = account.find(request.target_book);
        if (!target)
            return vorlix_not_found;
        for (const uint64_t key : request.item_keys)
            answer.results.push({key, move_item(*book, *target, key), {}});
        return vorlix_success;
    }
    case tag_multiple_roster_items:
        return for_each_item([&](roster_item_t& tagged) {
            result_t result = vorlix_success;
            for (const string_t& name : request.tag_names) {
                if (result.is_success())
                    result = add_tag(tagged, name);
            }
            return result;
        });
    case untag_multiple_roster_items:
        return for_each_item([&](roster_item_t& tagged) {
            for (const string_t& name : request.tag_names)
                tagged.tags.remove(name);
            return vorlix_success;
        });
    case delete_multiple_roster_tags:
        for (const string_t& name : request.tag_names) {
            const result_t result = change_all(*book, [&](roster_item_t& tagged) {
                return tagged.tags.remove(name) ? vorlix_success : vorlix_not_found;
            });
            answer.results.push({0, result, name});
        }
        return vorlix_success;
    case rename_multiple_roster_tags:
        return for_each_item(
            [&](roster_item_t& tagged) { return rename_tag(tagged, request.old_text, request.new_text); });
    default:
        return vorlix_not_supported;
    }
}

// What can be asked without changing anything. The state is that of roster_place_t.
template <class State>
result_t tell(const account_t& account, const roster_request_t& request, State&& state_of,
              roster_response_t& answer) {
    using enum roster_request_kind_t;
    const book_t* const book = account.find(request.book.book_id);
    if (request.kind == get_rosters) {
        for (const book_t& each : account.books)
            answer.books.push(each.head);
        return vorlix_success;
    }
    if (book && request.kind == get_roster_items)
        list_items(*book, request.query, state_of, answer);
    else if (book)
        list_tags(*book, answer);
    return book ? vorlix_success : vorlix_not_found;
}

} // namespace vorlix::test_books
