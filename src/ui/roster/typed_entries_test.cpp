#include "ui/roster/typed_entries.h"

#include <gtest/gtest.h>

#include "roster/test_book_service.h"

namespace app {
namespace {

// "address or ID=name", with "#" and the number in its book where it has one
std::string text(const typed_entries_t& typed) {
    std::string all = typed.wrong.is_empty() ? "" : std::string("wrong: ") + typed.wrong.c_str();
    for (const roster_item_t& item : typed.items) {
        all += std::string(all.empty() ? "" : " ") + address_text(item).c_str();
        if (!item.alias.is_empty() && item.cid)
            all += "(" + std::to_string(item.cid) + ")";
        all += std::string("=") + item.name.c_str();
        if (item.item_id)
            all += "#" + std::to_string(item.item_id);
    }
    return all;
}

TEST(typed_entries, go_by_their_places) {
    const struct {
        const char *addresses, *names, *expected;
    } cases[] = {
        {"123456789", "Anna", "123456789=Anna"},
        {"123456789", "", "123456789="},
        {"123456789;office@kl", "Anna", "123456789=Anna office@kl=office@kl"},
        {"123456789;office@kl;10.0.0.1", "Anna;;Carla", "123456789=Anna office@kl= 10.0.0.1=Carla"},
        {"123456789;;10.0.0.1", "Anna;Berta;Carla", "123456789=Anna 10.0.0.1=Carla"},
        {" 123456789 ; office@kl ;", " Anna ; Berta", "123456789=Anna office@kl=Berta"},
        {"10.0.0.1:443", "Port", "10.0.0.1:443=Port"},
        {"", "Anna", ""},
        {"123456789;?", "", "wrong: ? 123456789=123456789"},
    };
    for (const auto& [addresses, names, expected] : cases)
        EXPECT_EQ(text(typed_entries_t({}, addresses, names)), expected) << addresses << " " << names;
}

TEST(typed_entries, keep_what_the_user_has_not_changed) {
    roster_items_t given = {test_item("Anna; or so", 100000001, "anna@kl"), test_item("Berta", 100000002)};
    given[0].item_id = 1;
    given[1].item_id = 2;
    EXPECT_EQ(joined_addresses(given), "anna@kl;100000002");
    const string_t names = joined_names(given);
    const struct {
        string_t addresses, names;
        const char* expected;
    } cases[] = {
        {"anna@kl;100000002", names, "anna@kl(100000001)=Anna; or so#1 100000002=Berta#2"},
        {"anna@kl;100000002", "A;B", "anna@kl(100000001)=A#1 100000002=B#2"},
        {"100000002", names, "100000002=Berta#2"},                            // one was taken out
        {"anna@kl;office@kl", "A;B", "anna@kl(100000001)=A#1 office@kl=B#2"}, // one has moved
        {"anna@kl;100000002;123456789",
         "A;B;C",
         "anna@kl(100000001)=A#1 100000002=B#2 123456789=C"}, // one is new
        {"100000002;anna@kl", "B;A", "100000002=B#2 anna@kl(100000001)=A#1"},
        {"100000002;office@kl", names, "100000002=Berta#2 office@kl=office@kl"}, // who isn't Berta
    };
    for (const auto& [addresses, typed, expected] : cases)
        EXPECT_EQ(text(typed_entries_t(given, addresses, typed)), expected)
            << addresses.view() << " " << typed.view();
}

} // namespace
} // namespace app
