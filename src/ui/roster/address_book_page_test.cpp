#include "ui/roster/address_book_page.h"

#include "ui/roster/test_roster_window.h"
#include "ui/test_cut_texts.h"

namespace app {
namespace {

class address_book_page : public roster_window_test_t {
protected:
    void open_page() {
        settings.write(layer_id_t::user, "kl.abook.view_type", "1");
        page.emplace(frame());
        content.add(*page->toolbar(), grow(*page));
    }
    // A book with so many computers, "Anna 001" and so on, of which each third is tagged.
    void fill(uint32_t count) {
        book = relay.add_book("Work");
        std::vector<roster_item_t> items;
        for (uint32_t i = 1; i <= count; ++i) {
            items.push_back(test_item(string_format("Anna %03u", i), 100000000 + i));
            if (i % 3 == 0)
                items.back().tags.append("office/attic");
        }
        relay.add(book, items);
    }
    // What the relay holds, on the windows' thread.
    template <class Question>
    auto ask(Question&& question) {
        std::optional<decltype(question())> answer;
        test_windows().thread.send([&] { answer = question(); });
        return *answer;
    }
    std::string names() {
        return ask([&] {
            std::string all;
            for (const auto& each : relay.account.books)
                for (const roster_item_t& item : each.items)
                    all += std::string(item.name.c_str()) + " ";
            return all;
        });
    }
    static std::string row(uint32_t i) { // as a screen reader tells it
        const std::string id = std::to_string(100000000 + i);
        return "Anna " + id.substr(6) + ", " + id + ", Offline";
    }
    ~address_book_page() override { page.reset(); }

    uint64_t book = 0;
    std::optional<address_book_page_t> page;
};

TEST_F(address_book_page, is_filled_and_found_again) {
    relay.aliases["office@kl"] = 100000007;
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        // No book yet: the form for an entry leads to one, and back.
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.press("Tab");
        desktop.type("123456789;office@kl;10.0.0.1");
        desktop.press("Tab");
        desktop.type("Anna;Berta;Carla");
        desktop.click("There is no address book yet.");
        desktop.click("Create new Address Book...");
        desktop.wait_for("New Name:");
        desktop.type("Work");
        desktop.press("Return");
        desktop.wait_for("123456789;office@kl;10.0.0.1");
        desktop.press("Return");
        desktop.wait_for("Anna, 123456789, Offline");
        desktop.wait_for("Carla, 10.0.0.1, Not Monitored");
        EXPECT_EQ(names(), "Anna Berta Carla ");

        desktop.click("Berta, office@kl, Offline", 3);
        desktop.click("Manage Tags");
        desktop.wait_for("Tags for Berta");
        desktop.type("customers/north");
        desktop.press("Return");
        desktop.wait_for("north");
        desktop.press("Escape");
        desktop.click("customers");
        desktop.press("Right");
        desktop.click("north 1");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Anna, 123456789, Offline"); }));
        desktop.click("Show all entries");
        desktop.wait_for("Anna, 123456789, Offline");

        desktop.click("Search");
        desktop.type("car");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Anna, 123456789, Offline"); }));
        desktop.press("Return");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return calls == "10.0.0.1 "; })) << calls;
    });
}

TEST_F(address_book_page, leaves_what_one_does_while_others_change_it) {
    fill(30);
    settings.write(layer_id_t::user, "kl.abook.items_per_page", "10");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(8));
        desktop.hold_key("shift");
        desktop.press("Down");
        desktop.press("Down");
        desktop.release_key("shift");
        // Five others come before them, so that they stand on the next page now. One has gone.
        test_windows().thread.send([&] {
            for (int i = 0; i < 5; ++i)
                relay.add(book,
                          {test_item(string_format("Aaron %d", i), static_cast<uint32_t>(200000000 + i))});
        });
        desktop.wait_for("Aaron 4, 200000004, Offline");
        EXPECT_FALSE(desktop.shows(row(8)));
        desktop.press("Delete");
        desktop.wait_for(
            "Do you really want to remove 3 entries from the address book? This action cannot be undone!");
        desktop.click("Yes");
        EXPECT_TRUE(eventually([&] { return names().find("Anna 008") == std::string::npos; }));
        const std::string left = names();
        EXPECT_EQ(left.find("Anna 009"), std::string::npos);
        EXPECT_EQ(left.find("Anna 010"), std::string::npos);
        EXPECT_NE(left.find("Anna 007 Anna 011"), std::string::npos);

        // A name half typed
        desktop.click(row(3));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("Zo");
        test_windows().thread.send([&] {
            for (int i = 5; i < 15; ++i)
                relay.add(book,
                          {test_item(string_format("Aaron %d", i), static_cast<uint32_t>(200000000 + i))});
        });
        desktop.wait_for("Aaron 14, 200000014, Offline");
        desktop.type("e");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return names().find("Zoe") != std::string::npos; }));
        EXPECT_EQ(names().find("Anna 003"), std::string::npos);
    });
}

TEST_F(address_book_page, says_why_the_relay_refuses_and_keeps_what_was_typed) {
    fill(3);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        test_windows().thread.send([&] { relay.refusal = vorlix_roster_limit; });
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.type("123456789");
        desktop.press("Return");
        const auto shows = [&](const std::string& part) {
            return eventually([&] {
                return std::ranges::any_of(desktop.shown(), [&](const auto& shown) {
                    return shown.text.find(part) != std::string::npos;
                });
            });
        };
        EXPECT_TRUE(shows("has failed"));
        EXPECT_TRUE(desktop.shows("123456789"));
        test_windows().thread.send([&] { relay.refusal = result_success; });
        desktop.press("Return");
        desktop.wait_for("123456789, Offline");

        test_windows().thread.send([&] { relay.refusal = vorlix_roster_limit; });
        desktop.click(row(2));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("Zoe");
        desktop.press("Return");
        EXPECT_TRUE(shows("has failed"));
        test_windows().thread.send([&] { relay.refusal = result_success; });
        desktop.click("OK");
        desktop.wait_for("Zoe"); // in its field again
        desktop.press("Return");
        desktop.wait_for("Zoe, 100000002, Offline");
    });
}

TEST_F(address_book_page, turns_its_pages_and_shows_the_last_when_entries_go) {
    fill(25);
    settings.write(layer_id_t::user, "kl.abook.items_per_page", "0"); // which means 10
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("1/3");
        desktop.click("Last page");
        desktop.wait_for("3/3");
        desktop.click(row(25));
        desktop.press("ctrl+a");
        desktop.press("Delete");
        desktop.click("Yes");
        desktop.wait_for("2/2");
        desktop.wait_for(row(20));
        desktop.click("Search");
        desktop.type("Anna 00");
        desktop.wait_for("1/1");
        desktop.wait_for(row(9));
    });
}

} // namespace
} // namespace app
