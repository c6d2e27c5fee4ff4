#include "relay/packets/roster.h"

#include "base/text/ascii.h"
#include "base/text/format.h"

namespace vorlix {

namespace {

constexpr uint8_t item_revision = 1;

} // namespace

string_t address_text(const roster_item_t& item) {
    if (!item.alias.is_empty())
        return item.alias;
    return item.cid != 0 ? string_format("%u", item.cid) : item.address;
}

string_t display_text(const roster_item_t& item) {
    return item.name.is_empty() ? address_text(item) : item.name;
}

roster_place_t::roster_place_t(const roster_item_t& item, uint8_t sort_key, uint32_t state)
    : text(display_text(item)), item_id(item.item_id) {
    if (sort_key == by_id)
        number = item.cid;
    else if (sort_key == by_state)
        number = UINT32_MAX - state; // who is online stands above who isn't
    else if (sort_key != by_name)
        text = item.alias.is_empty() && !item.address.is_empty() ? item.address : address_text(item);
    text = ascii_to_lower(text);
}

void roster_query_t::fields(record_io_t& io) {
    uint32_t flags = query_flags | exact_limit;
    uint32_t count = limit;
    if (!(query_flags & exact_limit) && (limit == 0 || limit > max_limit))
        count = max_limit;
    io.u32(flags).u8(query_mode).string(filter_text).list(filter_tags);
    if (flags & has_arguments)
        io.u8(query_arg1, query_arg2);
    io.u32(offset, count);
    if (io.reader()) {
        query_flags = flags;
        limit = count;
    }
}

void roster_request_t::content(record_io_t& io) {
    using enum roster_request_kind_t;
    io.u8(kind).u64(header_u64);
    switch (kind) {
    case add_roster:
        io.string(book.book_name);
        return;
    case delete_roster:
        io.u64(book.book_id);
        return;
    case update_roster:
        io.u64(book.book_id).string(book.book_name);
        return;
    case get_roster_items:
        io.revision(item_revision).u64(book.book_id).record(query);
        return;
    case add_roster_item:
        io.revision(item_revision).u64(book.book_id).record(item);
        return;
    case delete_roster_item:
        io.u64(book.book_id, item.item_id);
        return;
    case update_roster_item:
        io.revision(item_revision).u64(book.book_id, item.item_id).record(item);
        return;
    case tag_roster_item:
    case untag_roster_item:
        io.u64(book.book_id, item.item_id).string(tag.tag_name);
        return;
    case get_roster_tags:
        io.u64(book.book_id, tags_stamp);
        return;
    case delete_roster_tag:
        io.u64(book.book_id).string(tag.tag_name);
        return;
    case rename_roster_tag:
        io.u64(book.book_id).string(tag.tag_name, new_tag_name);
        return;
    case add_multiple_roster_items:
        io.revision(item_revision).u64(book.book_id).list(items);
        return;
    case delete_multiple_roster_items:
        io.u64(book.book_id).list(item_keys);
        return;
    case move_multiple_roster_items:
        io.u64(source_book, target_book).list(item_keys);
        return;
    case tag_multiple_roster_items:
    case untag_multiple_roster_items:
        io.u64(book.book_id).list(item_keys).list(tag_names);
        return;
    case delete_multiple_roster_tags:
        io.u64(book.book_id).list(tag_names);
        return;
    case rename_multiple_roster_tags:
        io.u64(book.book_id).list(item_keys).string(old_text, new_text);
        return;
    default:
        return;
    }
}

bool roster_request_t::is_change() const {
    using enum roster_request_kind_t;
    return kind != get_rosters && kind != get_roster_items && kind != get_roster_tags;
}

array_t<uint64_t> roster_request_t::changed_books() const {
    using enum roster_request_kind_t;
    if (kind == add_roster || kind == delete_roster || kind == update_roster)
        return {};
    if (kind == move_multiple_roster_items)
        return {source_book, target_book};
    return {book.book_id};
}

void roster_response_t::content(record_io_t& io) {
    using enum roster_request_kind_t;
    io.u8(kind).u64(header_u64);
    switch (kind) {
    case get_rosters:
        io.list(books,
                [&](roster_t& book) { io.u64(book.book_id).string(book.book_name).u16(book.book_bits); });
        return;
    case add_roster: // the new one's number
        if (io.reader())
            books = {{}};
        io.u64(books.first().book_id);
        return;
    case get_roster_items:
        io.revision(item_revision).u32(list_flags, list_word).list(items, [&](roster_item_t& item) {
            io.u64(item.item_id).record(item);
            if (list_flags & has_tags)
                io.list(item.tags);
            if (io.reader())
                item.tags_loaded = list_flags & has_tags;
        });
        return;
    case add_roster_item:
        if (io.reader())
            items = {{}};
        io.u64(items.first().item_id);
        return;
    case get_roster_tags:
        io.list(tags).u64(tags_stamp);
        return;
    default:
        if (kind >= add_multiple_roster_items && kind <= rename_multiple_roster_tags)
            io.list(results);
    }
}

} // namespace vorlix
