/*
 * Checks that book_change_t finds its change in the relay's book although the answer was lost and
 * entries move while it looks.
 */
#include "roster/book_change.h"

#include <gtest/gtest.h>

#include "roster/test_book_service.h"
#include "roster/test_ui.h"

namespace app {
namespace {

using enum vorlix::roster_request_kind_t;

// Somebody deletes entries of the first page, so all others move up, while the window looks for its change.
TEST(book_change, is_found_in_a_book_that_others_change) {
    log_set_file_path("/dev/null");
    test_ui_t ui;
    test_book_service_t relay;
    lasting_sender_t service;
    service.set_service(&relay);
    book_line_t line(service, ui, [](const array_t<uint64_t>&) {});
    const translations_t texts("en");
    const uint64_t book = relay.add_book("Work");
    constexpr uint32_t count = 1200, page = vorlix::roster_query_t::max_limit;
    std::vector<roster_item_t> items;
    for (uint32_t id = 1; id <= count; ++id)
        items.push_back(test_item("Computer", id));
    relay.add(book, items);
    const auto& held = relay.account.books.first().items;
    // Only the first two calls delete an entry. After that the book is at rest.
    relay.on_page = [&, gone = 0]() mutable {
        if (gone++ < 2)
            relay.account.books.first().items.erase(0);
    };
    relay.loses_answers = true;

    // Index page is the first entry behind the first page. One deletion moves it to page - 1, so a
    // next page read from offset page would miss it.
    roster_item_t renamed = held.at(page);
    renamed.name = "Renamed";
    std::optional<string_t> trouble;
    const auto change = std::make_shared<book_change_t>(
        line, texts, [&](const book_change_t::outcome_t& outcome) { trouble = outcome.trouble; });
    change->add([&] { return make_ref<vorlix::roster_request_t>(update_roster_item, book); }, {renamed});
    change->start();
    EXPECT_TRUE(ui.comes_true([&] { return trouble.has_value(); }));
    // An empty text means that the change was made; has_value() above only tells that the callback
    // came.
    EXPECT_EQ(trouble, "");
}

} // namespace
} // namespace app
