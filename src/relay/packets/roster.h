#pragma once

#include "relay/packets/request.h"

namespace vorlix {

// Address books, which the relay network keeps for its users.

struct roster_t {
    uint64_t book_id = 0;
    string_t book_name;
    uint16_t book_bits = 0;

    friend bool operator==(const roster_t&, const roster_t&) = default;
};

struct roster_item_t { // a computer in an address book
    uint64_t item_id = 0;
    string_t name;
    uint32_t cid = 0;
    string_t alias;
    string_t address;
    string_t extra;
    array_t<string_t> tags;
    bool tags_loaded = false; // whether the answer has told them

    void fields(record_io_t& io) { io.string(name).u32(cid).string(alias, address, extra); }
    friend bool operator==(const roster_item_t&, const roster_item_t&) = default;
};
string_t address_text(const roster_item_t& item); // by which the computer is called; "" for none
string_t display_text(const roster_item_t& item); // what people call it

// The order of a list, which relay and windows share: the least first. With equal names, the number of the
// item decides, so that each has its place on one page.
struct roster_place_t {
    enum : uint8_t { by_name, by_id, by_address, by_address_too, by_state, no_order };

    uint32_t number = 0;
    string_t text;
    uint64_t item_id = 0;

    roster_place_t(const roster_item_t& item, uint8_t sort_key, uint32_t state); // 0 to 3: not monitored
    friend auto operator<=>(const roster_place_t&, const roster_place_t&) = default;
};

struct roster_tag_t {
    string_t tag_name; // "office/second floor"
    uint32_t tag_value = 0;

    void fields(record_io_t& io) { io.string(tag_name).u32(tag_value); }
    friend bool operator==(const roster_tag_t&, const roster_tag_t&) = default;
};

struct roster_query_t { // which items of an address book are wanted, and in which order
    enum : uint32_t {
        exact_limit = 1 << 0, // else 500 at most. It is set in all that is sent
        has_arguments = 1 << 1,
    };
    static constexpr uint32_t max_limit = 500;

    uint32_t query_flags = has_arguments;
    uint8_t query_mode = 1;
    string_t filter_text;
    array_t<string_t> filter_tags;
    uint8_t query_arg1 = roster_place_t::by_name;
    uint8_t query_arg2 = 0; // 1: the last come first
    uint32_t offset = 0;
    uint32_t limit = 0;

    void fields(record_io_t& io);
};

struct roster_entry_result_t { // what became of one of many
    uint64_t entry_key = 0;
    result_t entry_status;
    string_t entry_text;

    void fields(record_io_t& io) { io.u64(entry_key).vorlix_status(entry_status).string(entry_text); }
    friend bool operator==(const roster_entry_result_t&, const roster_entry_result_t&) = default;
};

enum class roster_request_kind_t : uint8_t {
    invalid,
    get_rosters,
    add_roster,
    delete_roster,
    update_roster,
    get_roster_items,
    add_roster_item,
    delete_roster_item,
    update_roster_item,
    tag_roster_item,
    untag_roster_item,
    get_roster_tags,
    delete_roster_tag,
    rename_roster_tag,
    add_multiple_roster_items, // from here on, the answer has a result for each entry
    delete_multiple_roster_items,
    move_multiple_roster_items,
    tag_multiple_roster_items,
    untag_multiple_roster_items,
    delete_multiple_roster_tags,
    rename_multiple_roster_tags,
    add_multiple_rosters, // this one and the next have names only
    delete_multiple_rosters,
    update_multiple_rosters,
    roster_batch,
};

struct roster_request_t : request_class_t<roster_request_t, 27, 2> {
    roster_request_kind_t kind;
    uint64_t header_u64 = 0;
    roster_t book;
    roster_item_t item;
    roster_query_t query;
    roster_tag_t tag;
    uint64_t tags_stamp = 0;
    string_t new_tag_name;
    array_t<roster_item_t> items;
    array_t<uint64_t> item_keys;
    array_t<string_t> tag_names;
    uint64_t source_book = 0, target_book = 0;
    string_t old_text, new_text;

    explicit roster_request_t(roster_request_kind_t k = roster_request_kind_t::invalid, uint64_t book_id = 0)
        : kind(k) {
        book.book_id = book_id;
    }
    void content(record_io_t& io) override;

    bool is_change() const;
    array_t<uint64_t> changed_books() const; // by a change; none: it is the list of books that changes
};

struct roster_response_t : response_class_t<roster_response_t, 28, 2> {
    enum : uint32_t { has_tags = 1 << 2 };

    roster_request_kind_t kind = roster_request_kind_t::invalid;
    uint64_t header_u64 = 0;
    uint32_t list_flags = 0;
    uint32_t list_word = 0; // how many items match, on all pages
    array_t<roster_t> books;
    array_t<roster_item_t> items;
    array_t<roster_tag_t> tags;
    uint64_t tags_stamp = 0;
    array_t<roster_entry_result_t> results;

    void content(record_io_t& io) override;
};

} // namespace vorlix
