#include "relay_server/test_client.h"

namespace relay_server {
namespace {

TEST_F(trial_t, keeps_address_books) {
    using enum roster_request_kind_t;
    relay_process_t relay(folder);
    test_client_t client(alice, relay.address());
    client.greet();
    const blob_t token(bytes_of("account"));
    roster_request_t new_book(add_roster);
    new_book.book.book_name = "Work";
    const uint64_t book = client.ask<roster_response_t>(new_book, token)->books.first().book_id;

    roster_request_t many(add_multiple_roster_items, book);
    for (uint32_t i = 0; i < 1200; ++i) {
        roster_item_t& item = many.items.push({});
        item.cid = 1000 + i;
        item.name = i % 2 ? "Odd" : "Even";
    }
    const auto added = client.ask<roster_response_t>(many, token);
    ASSERT_EQ(added->results.count(), 1200u);
    EXPECT_EQ(client.ask<roster_response_t>(many, token)->results.first().entry_status, vorlix_conflict);

    roster_request_t tag(tag_multiple_roster_items, book);
    for (uint32_t i = 0; i < 3; ++i)
        tag.item_keys.push(added->results.at(i).entry_key);
    tag.tag_names = {"floor/two"};
    client.ask<roster_response_t>(tag, token);

    const auto list = [&](const char* text, const char* wanted_tag, uint32_t offset) {
        roster_request_t query(get_roster_items, book);
        query.query.filter_text = text;
        if (*wanted_tag)
            query.query.filter_tags = {wanted_tag};
        query.query.offset = offset;
        return client.ask<roster_response_t>(query, token);
    };
    EXPECT_EQ(list("", "", 0)->list_word, 1200u);
    EXPECT_EQ(list("", "", 0)->items.count(), 500u);
    EXPECT_EQ(list("", "", 1000)->items.count(), 200u);
    EXPECT_EQ(list("odd", "", 500)->items.count(), 100u);
    EXPECT_EQ(list("", "floor", 0)->items.count(), 3u);
    EXPECT_EQ(list("odd", "floor/two", 0)->items.first().tags, (array_t<string_t>{"floor/two"}));

    roster_request_t rename(rename_roster_tag, book);
    rename.tag.tag_name = "floor/two";
    rename.new_tag_name = "attic";
    client.ask<roster_response_t>(rename, token);
    roster_request_t tags(get_roster_tags, book);
    EXPECT_EQ(client.ask<roster_response_t>(tags, token)->tags, (array_t<roster_tag_t>{{"attic", 3}}));

    const uint64_t target = client.ask<roster_response_t>(new_book, token)->books.first().book_id;
    roster_request_t move(move_multiple_roster_items);
    move.source_book = book;
    move.target_book = target;
    move.item_keys = tag.item_keys;
    client.ask<roster_response_t>(move, token);
    EXPECT_EQ(list("", "", 0)->list_word, 1197u);

    roster_request_t all(get_rosters);
    EXPECT_EQ(client.ask<roster_response_t>(all, token)->books.count(), 2u);
    EXPECT_EQ(client.ask<roster_response_t>(all)->books.count(), 0u); // the computer's own
}

} // namespace
} // namespace relay_server
