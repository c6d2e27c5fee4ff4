/*
 * Shows the address book page in its states and takes a picture of each, which also checks for cut
 * texts. The data comes from the relay of the test fixture: a test prepares its books or its
 * silence first, then opens the page on the thread of the windows. After that it clicks through
 * menus and forms, and leaves most of them with Escape so that the entries and tags keep the
 * labels that later steps look for.
 */
#include "ui/roster/address_book_page.h"
#include "ui/roster/test_roster_window.h"
#include "window_sheet/sheet.h"

namespace app {
namespace {

class address_book_windows : public roster_window_test_t {
protected:
    ~address_book_windows() override { page.reset(); }
    void open_page() {
        // The reset isn't idle: frame() is evaluated before emplace would destroy the old page, so
        // without it the old one would still be there at that moment.
        test_windows().thread.send([&] {
            page.reset();
            page.emplace(frame());
            content.add(*page->toolbar(), grow(*page));
        });
    }
    void fill() {
        const uint64_t book = relay.add_book("Customers");
        relay.add_book("Our own servers, and those of the branch in the north");
        const char* const names[] = {"Anna",
                                     "Bookkeeping",
                                     "Reception, second floor, at the window to the yard",
                                     "Carla",
                                     "Workshop",
                                     "Ärztin",
                                     "Router",
                                     "Zoe"};
        std::vector<roster_item_t> items;
        // The labels in the tests follow from this loop. Entry 1 is "Bookkeeping" with the ID
        // 100000000 + 13577531 = 113577531; from entry 8 on a number keeps the names apart, so
        // entry 9 is "Bookkeeping 1". Every fifth entry is urgent, 12 of 60, hence "urgent 12".
        for (uint32_t i = 0; i < 60; ++i) {
            items.push_back(test_item(names[i % 8], 100000000 + i * 13577531));
            if (i >= 8)
                items.back().name = string_format("%s %u", names[i % 8], i / 8);
            if (i % 4 == 0)
                items.back().alias = string_format("desk%u@office", i);
            items.back().tags.push(i % 3 ? "customers/north" : "office/second floor");
            if (i % 5 == 0)
                items.back().tags.push("urgent");
            relay.states[items.back().cid] = static_cast<uint8_t>(i % 4);
        }
        // Entry 6, "Router", is one without an ID, reached by its address.
        items[6].cid = 0;
        items[6].address = "192.168.1.1:443";
        relay.add(book, items);
    }
    void set(const char* key, const char* value) { settings.write(layer_id_t::user, key, value); }

    std::optional<address_book_page_t> page;
};

TEST_F(address_book_windows, empty) {
    relay.is_silent = true;
    use_windows([&](test_desktop_t& desktop) {
        open_page();
        desktop.wait_for("Waiting for the answer of the server...");
        take_picture("book waiting");
        // The first page got no answer, so a new one is opened, which asks again.
        test_windows().thread.send([&] { relay.is_silent = false; });
        open_page();
        desktop.wait_for("There is no address book yet.");
        take_picture("no book");
        desktop.click("Create new Address Book...");
        take_picture("new book");
        desktop.type("Office");
        // A typed name that isn't saved must hold the page back. "Cancel" returns to the form,
        // where Return then creates the book.
        test_windows().thread.send([&] { EXPECT_FALSE(page->may_close({})); });
        desktop.wait_for("Unsaved Changes");
        take_picture("new book unsaved");
        desktop.click("Cancel");
        desktop.press("Return");
        desktop.wait_for("This address book has no entries yet.");
        take_picture("book empty");
    });
}

TEST_F(address_book_windows, full) {
    fill();
    set("kl.abook.items_per_page", "25");
    use_windows([&](test_desktop_t& desktop) {
        open_page();
        // 60 entries at 25 a page make three pages, the last with 10.
        desktop.wait_for("1/3");
        take_picture("book tiles");
        for (const char* const menu : {"Address Book", "Order", "View", "Entries per page"}) {
            desktop.click(menu);
            take_picture(std::string("book menu ") + menu);
            desktop.press("Escape");
        }
        desktop.click("office");
        set("kl.abook.view_type", "2");
        take_picture("book small tiles");
        set("kl.abook.view_type", "1");
        desktop.wait_for("Kelvane Alias");
        desktop.click("Kelvane Alias");
        take_picture("book rows");
        desktop.click("Kelvane Alias"); // the least first again
        // What is clicked next must be in sight first.
        scroll_to(desktop, "Show all entries", "urgent 12", scrolls_t::right);
        desktop.click("Show all entries");
        desktop.click("Bookkeeping, 113577531, Offline", 3);
        take_picture("book menu of an entry");
        desktop.press("F2");
        desktop.press("Escape");

        const std::pair<const char*, const char*> forms[] = {{"Manage Tags", "New tag"},
                                                             {"Move to Address Book...", "New Address:"}};
        for (const auto& [item, text] : forms) {
            desktop.click("Bookkeeping, 113577531, Offline", 3);
            desktop.click(item);
            desktop.wait_for(text);
            take_picture(std::string("book ") + item);
            desktop.press("Escape");
        }
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        take_picture("book add entry");
        desktop.press("Escape");
        desktop.click("Address Book");
        desktop.click("Manage Address Books...");
        desktop.wait_for("Apply");
        take_picture("book manage");
        desktop.press("Escape");
        scroll_to(desktop, "urgent 12", "Bookkeeping, 113577531, Offline", scrolls_t::left);
        desktop.click("urgent 12", 3);
        take_picture("book menu of a tag");
        desktop.click("Rename");
        desktop.wait_for("New Name:");
        take_picture("book rename tag");
        desktop.press("Escape");
        // The renaming was left with Escape, so the tag still has its old name.
        desktop.click("urgent 12", 3);
        desktop.click("Delete");
        desktop.wait_for("Yes");
        take_picture("book delete tag");
        desktop.press("Escape");
        desktop.click("Search");
        desktop.type("nobody");
        desktop.wait_for("No entry matches your search.");
        take_picture("book nothing found");
    });
}

} // namespace
} // namespace app
