/*
 * Drives one address book page through clicks, keys and the texts on the screen, and checks the
 * outcome against the books that the test's relay holds. A test first fills the relay and writes
 * its settings, then calls open_page(), then plays the user inside use_windows(). From there on
 * the relay and the page belong to the windows' thread, so a test reads them through ask() and
 * changes them through test_windows().thread.send(). What takes time is awaited with wait_for() or
 * eventually(), while a thing that must not happen gets half a second before it is looked for.
 */
#include "ui/roster/address_book_page.h"

#include "base/system/clocks.h"
#include "ui/roster/test_roster_window.h"
#include "ui/test_cut_texts.h"
#include "ui/test_spoken.h"

namespace app {
namespace {

// The page is held in an optional, so that a test can prepare the relay, the settings and what is
// to be added before the page exists and starts asking.
class address_book_page : public roster_window_test_t {
protected:
    // Comes after fill() and after a test's own settings. The kind of view is written before the
    // page is made, so that each test finds the same one whatever the default is.
    void open_page() {
        settings.write(layer_id_t::user, "kl.abook.view_type", "1");
        page.emplace(frame());
        content.add(*page->toolbar(), grow(*page));
    }
    // A book with so many computers, "Anna 001" and so on, of which each third is tagged.
    void fill(uint32_t count) {
        // The number of the new book is kept for later requests, so a second fill() would leave
        // the first book without its number here. A name ends in the last three digits of its ID:
        // entry 7 is "Anna 007" with 100000007, and row() depends on that.
        book = relay.add_book("Work");
        std::vector<roster_item_t> items;
        for (uint32_t i = 1; i <= count; ++i) {
            items.push_back(test_item(string_format("Anna %03u", i), 100000000 + i));
            // With 3 entries only Anna 003 has the tag, with 6 it is Anna 003 and Anna 006. The
            // slash makes "attic" a branch of "office", so the column shows "office" at first.
            if (i % 3 == 0)
                items.back().tags.push("office/attic");
        }
        relay.add(book, items);
    }
    // What the relay holds, on the windows' thread.
    template <class Question>
    auto ask(Question&& question) {
        // The answer is built on the other thread and read here right after send(), which works
        // because send() comes back only when the question has been answered. The optional spares
        // the answer's type a default constructor.
        std::optional<decltype(question())> answer;
        test_windows().thread.send([&] { answer = question(); });
        return *answer;
    }
    std::string names() {
        // Goes book by book, and within a book in the relay's own order, not in that of the page.
        // A name is followed by a space, the last one too, so an expected text ends with a space.
        // An entry that moves to a later book moves towards the end of the text.
        return ask([&] {
            std::string all;
            for (const auto& each : relay.account.books)
                for (const roster_item_t& item : each.items)
                    all += std::string(item.name.c_str()) + " ";
            return all;
        });
    }
    bool is_in_last_book(const string_t& name) {
        return ask([&] {
            // The last book is the one that was added last. Only the beginning of the name counts,
            // so "Anna" also finds "Anna 001".
            const auto& items = relay.account.books.last().items;
            return std::ranges::any_of(items, [&](const auto& item) { return item.name.starts_with(name); });
        });
    }
    static std::string row(uint32_t i) { // as a screen reader tells it
        // Cutting off the first six digits leaves the three of the name: 100000008 becomes "008".
        // This holds for numbers up to 999.
        const std::string id = std::to_string(100000000 + i);
        return "Anna " + id.substr(6) + ", " + id + ", Offline";
    }
    // The page goes while the frame and the content that it was put into, which belong to the base
    // class, are still there.
    ~address_book_page() override { page.reset(); }

    // Stays 0 in tests that add their books without fill().
    uint64_t book = 0;
    std::optional<address_book_page_t> page;
};

// Goes once through the life of a book: it is made from within the form for an entry, filled,
// tagged, filtered, searched and called from.
TEST_F(address_book_page, is_filled_and_found_again) {
    relay.aliases["office@kl"] = 100000007;
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        // No book yet: the form for an entry leads to one, and back.
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.press("Tab");
        // One field takes several addresses with semicolons between them, and the names typed
        // below are paired with them by position: Berta gets office@kl and Carla gets 10.0.0.1.
        desktop.type("123456789;office@kl;10.0.0.1");
        desktop.press("Tab");
        desktop.type("Anna;Berta;Carla");
        desktop.click("There is no address book yet.");
        desktop.click("Create new Address Book...");
        desktop.wait_for("New Name:");
        desktop.press("Escape"); // which loses nothing
        // The form for the entry gave way to the one for the book's name. It has to come back with
        // its text both when that is cancelled, as here, and when the book has been made.
        desktop.wait_for("123456789;office@kl;10.0.0.1");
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

        // Button 3 is the right one, which opens the menu of an entry.
        desktop.click("Berta, office@kl, Offline", 3);
        desktop.click("Manage Tags");
        desktop.wait_for("Tags for Berta");
        desktop.type("customers/north");
        desktop.press("Return");
        desktop.wait_for("north");
        desktop.press("Escape");
        desktop.click("customers");
        // A new branch is closed, so "north" can be clicked only after the key has opened
        // "customers". The 1 behind it counts the entries with that tag.
        desktop.press("Right");
        desktop.click("north 1");
        // Only Berta has the tag, so Anna's disappearance shows that the filter works.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Anna, 123456789, Offline"); }));
        desktop.click("Show all entries");
        desktop.wait_for("Anna, 123456789, Offline");

        desktop.click("Search");
        // Lower case finds "Carla" as well.
        desktop.type("car");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Anna, 123456789, Offline"); }));
        desktop.press("Return");
        desktop.press("Return");
        // The whole text is compared, so this also proves that the two presses of Return made one
        // call and not two.
        EXPECT_TRUE(eventually([&] { return calls == "10.0.0.1 "; })) << calls;
    });
}

// The session's tab and the recent calls show it.
TEST_F(address_book_page, tells_the_name_of_whom_it_calls) {
    fill(3);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(2), 3);
        desktop.click("Connect");
        EXPECT_TRUE(eventually([&] {
            // The name stands behind the ID in what is stored of recent calls. Waiting for the
            // stored text covers the whole way from the entry to the settings.
            return settings.read_text("kl.roster.items") == "100000002,100000002,Anna 002,";
        })) << settings.read_text("kl.roster.items").c_str();
    });
}

// A second click on what has opened a form would begin it anew.
TEST_F(address_book_page, keeps_a_form_that_is_half_filled) {
    fill(3);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for(row(1));
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.type("123456789");
        // Neither this click nor the next may have an effect while the form is open. The "0" shows
        // it: it has to land behind the nine digits, which makes 1234567890, and a form begun anew
        // would have lost them.
        desktop.click("Add Entry...");
        desktop.click("Work"); // the menu with "Create new Address Book..."
        desktop.type("0");
        desktop.wait_for("1234567890");
        EXPECT_FALSE(desktop.shows("Create new Address Book..."));
        desktop.press("Escape");
        // After Escape the same button has to open a form again, so it was only held back and not
        // switched off for good.
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.press("Escape");

        desktop.click(row(1), 3);
        desktop.click("Manage Tags");
        desktop.wait_for("Tags for Anna 001");
        // Left in its field without Return, to see whether the OK of the whole form takes a half
        // entered tag along.
        desktop.type("urgent");
        const rect_t last = desktop.wait_for("Available Tags").place;
        rect_t ok;
        // Two buttons are called "OK", so a click by text could hit the wrong one. The heading
        // "Available Tags" stands between them, and a greater top means further down.
        for (const auto& shown : desktop.shown()) { // the lower one, for the whole form
            if (shown.text == "OK" && shown.place.top > last.top)
                ok = shown.place;
        }
        desktop.click(ok.center());
        desktop.wait_for(row(1));
        desktop.wait_for("urgent 1");
        EXPECT_TRUE(ask([&] { return relay.account.books.first().items.first().tags.contains("urgent"); }));
    });
}

// Types into each form without a click into its field first, so the letters arrive only if the
// form has taken the keyboard by itself.
TEST_F(address_book_page, takes_letters_as_soon_as_a_form_is_open) {
    fill(3);
    open_page();
    // Asks GTK for gail, its implementation of ATK, which the search for the button and the action
    // on it go through.
    g_object_set(gtk_settings_get_default(), "gtk-modules", "gail", nullptr);
    // Presses the button as assistive software does, by its action and not by the pointer. It has
    // to run on the windows' thread, as other GTK calls do.
    const auto press_by_reader = [&] {
        AtkObject* const button = find_spoken(gtk_widget_get_accessible(content.gtk()), "Add Entry...");
        // A failed ASSERT returns from this lambda only. That keeps the lines below from using a
        // null pointer, while the rest of the test still runs.
        ASSERT_TRUE(button);
        EXPECT_TRUE(atk_action_do_action(ATK_ACTION(button), 0));
        // The reference that came with the button is given back here.
        g_object_unref(button);
    };
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for(row(1));
        // Takes a text that shows once the form is open. The letters have to be gone before the
        // next form opens, or its wait for "xyz" would be met by the old ones.
        const auto write = [&](const char* title) {
            desktop.wait_for(title);
            desktop.type("xyz");
            desktop.wait_for("xyz");
            desktop.press("Escape");
            EXPECT_TRUE(eventually([&] { return !desktop.shows("xyz"); }));
        };
        desktop.click("Add Entry...");
        write("New Address:");
        // The keyboard is in the search field now, and the action below does not move it, so the
        // form has to fetch it from there.
        desktop.click("Search"); // which the reader leaves where it is
        test_windows().thread.send(press_by_reader);
        write("New Address:");
        desktop.click("Work");
        desktop.click("Create new Address Book...");
        write("New Name:");
        desktop.click("Work");
        desktop.click("Manage Address Books...");
        write("Apply");
        desktop.click(row(1), 3);
        desktop.click("Manage Tags");
        write("Tags for Anna 001");
        desktop.click("office", 3);
        desktop.click("Rename");
        write("New Name:");
    });
}

TEST_F(address_book_page, says_why_a_form_has_gone_with_its_book) {
    fill(1);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1), 3);
        desktop.click("Manage Tags");
        desktop.wait_for("Tags for Anna 001");
        desktop.type("urgent");
        // Somebody else deletes the book while the form for one of its entries is open. With the
        // book gone there is nothing left to write to, so the form ends, but a message has to tell
        // why.
        test_windows().thread.send([&] {
            relay.change(vorlix::roster_request_t(vorlix::roster_request_kind_t::delete_roster, book));
        });
        desktop.wait_for("This address book has been deleted.");
    });
}

TEST_F(address_book_page, keeps_a_tag_for_an_entry_that_has_gone) {
    fill(2);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1), 3);
        desktop.click("Manage Tags");
        desktop.wait_for("Tags for Anna 001");
        desktop.type("urgent");
        test_windows().thread.send([&] {
            vorlix::roster_request_t request(vorlix::roster_request_kind_t::delete_multiple_roster_items,
                                             book);
            // The entry is named by its key in the book. It is the first one, Anna 001, whose tags
            // are being edited.
            request.item_keys.push(relay.account.books.first().items.first().item_id);
            relay.change(request);
        });
        desktop.press("Return");
        // The message has the reason's name and the entry that it concerns, and the tag stays in
        // its field so that it need not be typed again.
        desktop.wait_for("This did not work. Please try again later.\n(vorlix_not_found)\nAnna 001");
        EXPECT_TRUE(desktop.shows("urgent"));
    });
}

// As the other computer's window shows it.
TEST_F(address_book_page, finds_an_id_in_groups) {
    fill(3);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for(row(1));
        desktop.click("Search");
        // Spaces between the groups and the one at the end must not count: this has to find
        // 100000002 and leave out 100000001.
        desktop.type("100 000 002 ");
        EXPECT_TRUE(eventually([&] { return !desktop.shows(row(1)); }));
        desktop.wait_for(row(2));
    });
}

// Whatever was selected on the page before.
TEST_F(address_book_page, calls_the_first_that_is_found) {
    // "Anna 02" fits Anna 020 to Anna 025, and the first of these six has to be called, although
    // Anna 001 was selected before.
    fill(25);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1));
        desktop.click("Search");
        desktop.type("Anna 02");
        // Before the search, Anna 025 is on the third page. Its appearance therefore proves that
        // the result is there, which must be so before Return is pressed.
        desktop.wait_for(row(25));
        desktop.press("Return");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return calls == "100000020 "; })) << calls;
    });
}

// Somebody types and calls faster than the relay answers.
TEST_F(address_book_page, calls_nobody_of_those_before_a_search) {
    fill(25);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for(row(1));
        desktop.click("Search");
        // From here on questions stay without an answer, so the old entries are the last ones that
        // the page knows of while the two Returns are pressed.
        test_windows().thread.send([&] { relay.is_silent = true; });
        desktop.type("Anna 02");
        desktop.press("Return");
        desktop.press("Return");
        test_windows().thread.send([&] {
            // The relay has to speak again before the service comes back, because the question
            // that is then repeated needs its answer.
            relay.is_silent = false;
            set_service(false);
            set_service(true);
        });
        desktop.wait_for(row(25));
        desktop.press("Return");
        // The text would begin with another ID if one of the early Returns had called somebody
        // from the old list.
        EXPECT_TRUE(eventually([&] { return calls == "100000020 "; })) << calls;
    });
}

// Beside another one, which comes first.
TEST_F(address_book_page, moves_computers_into_a_new_book) {
    fill(1);
    relay.add_book("Yard");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1), 3);
        desktop.click("Move to Address Book...");
        desktop.wait_for("New Address:");
        // Yard is the only other book and so already chosen; the click opens the choice, which
        // also offers to make a new one.
        desktop.click("Yard");
        desktop.click("Create new Address Book...");
        // The form steps aside for the name of the book and comes back with the new book chosen.
        // OK alone is then enough to move the entry to Zoo, which is the last book because it was
        // added last.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("New Address:"); }));
        desktop.type("Zoo");
        desktop.press("Return");
        desktop.wait_for("New Address:");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return is_in_last_book("Anna"); }));
    });
}

// Somebody adds a computer from the first page, before the relay has told which books there are.
TEST_F(address_book_page, adds_to_the_book_that_was_shown_last) {
    relay.add_book("Work");
    // Yard is the second book, so a page that simply took the first would add to Work and fail the
    // check below.
    computers().books.select(relay.add_book("Yard"));
    // Has to be filled before show_section(), which takes it from there.
    computers().to_add = {test_item("Anna", 100000001)};
    open_page();
    page->show_section(address_book_page_t::adding);
    use_windows([&](test_desktop_t& desktop) {
        // The form is open before the books are known, and OK makes sense only when the chosen one
        // has its name.
        desktop.wait_for("Yard");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return is_in_last_book("Anna"); }));
    });
}

// Changes the list under a selection and then under a name that is being typed. Both belong to
// entries and not to places on the page, so they have to survive when their entries are pushed to
// the next one.
TEST_F(address_book_page, leaves_what_one_does_while_others_change_it) {
    fill(30);
    settings.write(layer_id_t::user, "kl.abook.items_per_page", "10");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(8));
        // Selects three in a row: Anna 008, 009 and 010, the last ones of the first page of ten.
        desktop.hold_key("shift");
        desktop.press("Down");
        desktop.press("Down");
        desktop.release_key("shift");
        // Five others come before them, so that they stand on the next page now. One has gone.
        test_windows().thread.send([&] {
            // Five names before "Anna" push Anna 008 from the eighth place to the thirteenth,
            // which is on the second page.
            for (int i = 0; i < 5; ++i)
                relay.add(book,
                          {test_item(string_format("Aaron %d", i), static_cast<uint32_t>(200000000 + i))});
        });
        desktop.wait_for("Aaron 4, 200000004, Offline");
        EXPECT_FALSE(desktop.shows(row(8)));
        desktop.press("Delete");
        // The question has to count all three, although none of them is on the page that is shown.
        desktop.wait_for(
            "Do you really want to remove 3 entries from the address book? This action cannot be undone!");
        desktop.click("Yes");
        EXPECT_TRUE(eventually([&] { return names().find("Anna 008") == std::string::npos; }));
        const std::string left = names();
        EXPECT_EQ(left.find("Anna 009"), std::string::npos);
        EXPECT_EQ(left.find("Anna 010"), std::string::npos);
        // Anna 007 right before Anna 011 proves that nothing beside the three is gone.
        EXPECT_NE(left.find("Anna 007 Anna 011"), std::string::npos);

        // A name half typed
        desktop.click(row(3));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("Zo");
        test_windows().thread.send([&] {
            // Ten more make fifteen before the first Anna. Anna 003 moves from the eighth place to
            // the eighteenth and so leaves the page in the middle of its new name.
            for (int i = 5; i < 15; ++i)
                relay.add(book,
                          {test_item(string_format("Aaron %d", i), static_cast<uint32_t>(200000000 + i))});
        });
        desktop.wait_for("Aaron 14, 200000014, Offline");
        // Completes "Zo" to "Zoe", provided that the field has kept its text and the keyboard
        // through the update.
        desktop.type("e");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return names().find("Zoe") != std::string::npos; }));
        EXPECT_EQ(names().find("Anna 003"), std::string::npos);
    });
}

// He has only looked at it.
TEST_F(address_book_page, leaves_a_name_that_somebody_else_has_changed) {
    fill(1);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1));
        desktop.press("F2");
        test_windows().thread.send([&] {
            vorlix::roster_request_t request(vorlix::roster_request_kind_t::update_roster_item, book);
            // The request carries a whole entry, so it starts from the present one and changes
            // just the name.
            request.item = relay.account.books.first().items.first();
            request.item.name = "Berta";
            relay.change(request);
        });
        desktop.wait_for("Berta, 100000001, Offline");
        // The field still has the old name, unchanged. Return must not write it, since that would
        // undo what the other person did.
        desktop.press("Return");
        sleep_ms(500); // it would have the old one again by now
        EXPECT_EQ(names(), "Berta ");
    });
}

// Else an update would take the window from him.
TEST_F(address_book_page, has_a_form_while_a_name_is_written) {
    fill(1);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        // A name that is being written counts as a form for has_dialog(), though it is only a
        // field in the list. It is asked on the thread that the page lives on.
        const auto has_form = [&] { return ask([&] { return page->has_dialog(); }); };
        desktop.click(row(1));
        EXPECT_FALSE(has_form());
        desktop.press("F2");
        EXPECT_TRUE(eventually(has_form));
        desktop.press("Escape");
        EXPECT_TRUE(eventually([&] { return !has_form(); }));
    });
}

TEST_F(address_book_page, deselects_all_by_a_click_beside_them) {
    fill(3);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        const rect_t tile = desktop.wait_for(row(1)).place;
        desktop.click(tile.center());
        // The same column, but 300 below the tile's lower edge, where three entries leave the area
        // empty.
        desktop.click(point_t{tile.center().x, tile.bottom + 300});
        desktop.hold_key("ctrl");
        // With Ctrl a click adds to the selection. Were Anna 001 still selected, there would be
        // two, and Delete would ask a question first instead of removing Anna 002 at once.
        desktop.click(row(2));
        desktop.release_key("ctrl");
        desktop.press("Delete"); // without a question, as for one
        EXPECT_TRUE(eventually([&] { return names() == "Anna 001 Anna 003 "; })) << names();
    });
}

// The next one may be shared with people whom they don't concern.
TEST_F(address_book_page, moves_nothing_to_a_book_that_was_not_chosen) {
    fill(3);
    // The number is needed to delete this book later; the member "book" is that of Work.
    const uint64_t yard = relay.add_book("Yard");
    relay.add_book("Zoo");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1), 3);
        desktop.click("Move to Address Book...");
        desktop.wait_for("Yard");
        test_windows().thread.send([&] {
            relay.change(vorlix::roster_request_t(vorlix::roster_request_kind_t::delete_roster, yard));
        });
        // Yard was the chosen one. With it gone, the choice must not pass to Zoo by itself, so OK
        // has no book to move to.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Yard"); }));
        desktop.click("OK");
        sleep_ms(500); // it would have moved by now
        // If Anna 001 had gone to Zoo, it would stand last here, because the books come one after
        // the other.
        EXPECT_EQ(names(), "Anna 001 Anna 002 Anna 003 ");
    });
}

TEST_F(address_book_page, forgets_what_has_moved) {
    fill(3);
    relay.add_book("Yard");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1), 3);
        desktop.click("Move to Address Book...");
        desktop.click("OK");
        // The move is complete when the form has closed and the entry has left the page. A click
        // before that could still meet the old list.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("New Address:") && !desktop.shows(row(1)); }));
        desktop.hold_key("ctrl");
        desktop.click(row(2));
        desktop.release_key("ctrl");
        desktop.press("Delete"); // without a question, as for one
        // Anna 003 is what remains in Work, and Anna 001 is now in Yard. Had the moved entry
        // stayed selected, Delete would have met two and asked.
        EXPECT_TRUE(eventually([&] { return names() == "Anna 003 Anna 001 "; })) << names();
    });
}

// One of them is in the other book already.
TEST_F(address_book_page, forgets_what_has_moved_beside_a_refused_one) {
    fill(3);
    // The same ID as Anna 001, which is why Yard refuses that one and takes only Anna 002.
    relay.add(relay.add_book("Yard"), {test_item("Anna 001", 100000001)});
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        const auto click_with_ctrl = [&](uint32_t number) {
            desktop.hold_key("ctrl");
            desktop.click(row(number));
            desktop.release_key("ctrl");
        };
        desktop.click(row(1));
        click_with_ctrl(2);
        // The right button on one of the selected entries keeps them both selected, so the move is
        // for two.
        desktop.click(row(2), 3);
        desktop.click("Move to Address Book...");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return desktop.mentions("already exists"); }));
        desktop.click("Cancel");
        desktop.wait_for(row(1));
        // Anna 002 has moved although the form told of a refusal, so the page has to drop it from
        // the list and from the selection.
        EXPECT_TRUE(eventually([&] { return !desktop.shows(row(2)); }));
        click_with_ctrl(1); // which was selected, and isn't now
        click_with_ctrl(3);
        desktop.press("Delete"); // without a question, as for one
        // Only Anna 003 is deleted: Work keeps its Anna 001, and Yard has its own Anna 001 and the
        // moved Anna 002.
        EXPECT_TRUE(eventually([&] { return names() == "Anna 001 Anna 001 Anna 002 "; })) << names();
    });
}

// The first one is in the other book already.
TEST_F(address_book_page, keeps_what_was_typed_beside_a_refused_one) {
    fill(1);
    relay.add(relay.add_book("Yard"), {test_item("Anna 001", 100000001)});
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1), 3);
        desktop.click("Move to Address Book...");
        desktop.wait_for("New Address:");
        desktop.press("Tab"); // from the choice of a book
        desktop.press("End");
        desktop.type(";10.0.0.1");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return desktop.mentions("already exists"); }));
        EXPECT_TRUE(desktop.shows("100000001;10.0.0.1"));
    });
}

// It has no ID there, and the same computer stands beside it with one.
TEST_F(address_book_page, moves_an_alias_away_from_its_id) {
    fill(1);
    relay.aliases["anna@kl"] = 100000001;
    // The entry has ID 0 and only its alias, which leads to the ID of Anna 001 in the same book.
    // Moving by the resolved ID could take the wrong one of the two.
    relay.add(book, {test_item("Berta", 0, "anna@kl")});
    relay.add_book("Yard");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Berta, anna@kl, Not Monitored", 3);
        desktop.click("Move to Address Book...");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return is_in_last_book("Berta"); }));
    });
}

// Tries two ways to change a book, the form for new entries and the name field in the list. After
// a refusal, each has to have the text ready for another Return.
TEST_F(address_book_page, says_why_the_relay_refuses_and_keeps_what_was_typed) {
    fill(3);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        test_windows().thread.send([&] { relay.refusal = vorlix_roster_limit; });
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.type("123456789");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return desktop.mentions("There is no room for more entries."); }));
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
        EXPECT_TRUE(eventually([&] { return desktop.mentions("There is no room for more entries."); }));
        test_windows().thread.send([&] { relay.refusal = result_success; });
        // For a name the refusal comes as a message of its own. Only when that is closed does the
        // field open again, with the refused text in it.
        desktop.click("OK");
        desktop.wait_for("Zoe"); // in its field again
        desktop.press("Return");
        desktop.wait_for("Zoe, 100000002, Offline");
    });
}

TEST_F(address_book_page, is_quiet_again_when_the_relay_answers) {
    fill(3);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for(row(1));
        const auto tells_trouble = [&] { return desktop.mentions("This did not work."); };
        // This makes questions fail, while a refusal is for changes. The page then tells of it
        // beside the entries that it has.
        test_windows().thread.send([&] { relay.trouble = vorlix_internal_error; });
        desktop.click("Search");
        desktop.type("anna");
        EXPECT_TRUE(eventually(tells_trouble));
        test_windows().thread.send([&] { relay.trouble = result_success; });
        // Goes on to "anna 002", which asks anew. The good answer has to do both: leave out Anna
        // 001 and take the notice away.
        desktop.type(" 002");
        EXPECT_TRUE(eventually([&] { return !desktop.shows(row(1)) && !tells_trouble(); }));
    });
}

TEST_F(address_book_page, goes_on_telling_why_there_are_no_entries) {
    fill(3);
    relay.trouble = vorlix_internal_error;
    // Only the question for entries fails, the others are answered. A good answer about the tags
    // must not remove the notice about the entries.
    relay.troubled = vorlix::roster_request_kind_t::get_roster_items;
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        // Waits until at least three questions have been asked, so that later good answers have
        // had their chance to remove the notice.
        EXPECT_TRUE(eventually([&] { return ask([&] { return relay.questions; }) >= 3; })); // tags, too
        sleep_ms(500);
        EXPECT_TRUE(eventually([&] { return desktop.mentions("This did not work."); })); // else gone for good
    });
}

TEST_F(address_book_page, offers_books_that_others_have_just_made) {
    fill(1);
    relay.names_new_books = true;
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for(row(1));
        test_windows().thread.send([&] { relay.add_book("Yard"); });
        // Looks at the list of books itself, as nobody has opened the menu. The second book has to
        // arrive without anything being clicked.
        EXPECT_TRUE(eventually([&] { return ask([&] { return computers().books.books().size(); }) == 2; }));
    });
}

// He has chosen the wrong one, and is back before the relay answers.
TEST_F(address_book_page, calls_no_book_empty_that_is_still_to_come) {
    fill(3);
    relay.add_book("Yard");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for(row(1));
        // Whatever is chosen from now on stays unanswered, so the page can't know what is in
        // either book when it shows them.
        test_windows().thread.send([&] { relay.is_silent = true; });
        desktop.click("Work");
        desktop.click("Yard");
        // The entries of Work have to go as soon as Yard is chosen, and not only when its own
        // arrive.
        EXPECT_TRUE(eventually([&] { return !desktop.shows(row(1)); }));
        desktop.click("Yard");
        desktop.click("Work");
        EXPECT_TRUE(eventually([&] { return ask([&] { return computers().books.current(); }) == book; }));
        sleep_ms(500); // it would say so by now
        // No entries received is not the same as no entries: the text is for a book whose answer
        // was empty.
        EXPECT_FALSE(desktop.shows("This address book has no entries yet."));
    });
}

TEST_F(address_book_page, shows_the_tags_of_its_book) {
    fill(3);
    relay.add_book("Yard");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("office");
        desktop.click("Work");
        desktop.click("Yard");
        // Yard has no tags, so the column must not keep those of Work.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("office"); }));
    });
}

// Others add and delete entries before and behind his all the time, and states change.
TEST_F(address_book_page, meets_what_was_marked) {
    // Selects twenty entries by keyboard while the list changes about thirty times a second, and
    // then tags them. The tag has to reach just those twenty.
    fill(60);
    // Large enough to keep all entries on one page, the added ones included.
    settings.write(layer_id_t::user, "kl.abook.items_per_page", "250");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(5));
        // The thread is asked to stop and joined when this block ends, also when a wait throws.
        // What it uses by reference therefore outlives it.
        const std::jthread others([&](const std::stop_token& end) {
            for (uint32_t i = 0; !end.stop_requested(); ++i) {
                test_windows().thread.send([&] {
                    const auto& items = relay.account.books.first().items;
                    // Of ten turns the first five add an entry each and the other five delete the
                    // last one, so the list grows by five and shrinks again instead of growing
                    // without end.
                    if (i % 10 < 5) {
                        // Odd turns add an Aaron before the Annas and even ones a Zoe behind them,
                        // so places shift on both sides. The IDs count up from 1 and stay far
                        // below those of the Annas.
                        relay.add(book,
                                  {test_item(string_format("%s %u", i % 2 ? "Aaron" : "Zoe", i), 1 + i)});
                    } else {
                        vorlix::roster_request_t request(
                            vorlix::roster_request_kind_t::delete_multiple_roster_items, book);
                        request.item_keys.push(items.last().item_id);
                        relay.change(request);
                    }
                    // Walks through the IDs 100000000 to 100000059 and the states 1 to 3, so that
                    // rows are drawn anew even where none has moved.
                    relay.states[100000000 + i % 60] = static_cast<uint8_t>(1 + i % 3);
                    relay.tell_states();
                });
                sleep_ms(30);
            }
        });
        desktop.hold_key("shift");
        // Nineteen steps down from Anna 005 end at Anna 024, which makes twenty with the first.
        // This is the range that "wanted" is built from below.
        for (int i = 0; i < 19; ++i)
            desktop.press("Down");
        desktop.release_key("shift");
        // The key opens the menu for the selection. A click could miss, since the rows move.
        desktop.press("Menu");
        desktop.click("Manage Tags");
        desktop.wait_for("New tag");
        desktop.type("mine/all of them");
        desktop.press("Return");
        desktop.wait_for("all of them");
        desktop.press("Escape");
        std::string tagged, wanted;
        for (uint32_t i = 5; i < 25; ++i)
            wanted += string_format("Anna %03u ", i).c_str();
        EXPECT_TRUE(eventually([&] {
            tagged = ask([&] {
                std::string all;
                for (const roster_item_t& item : relay.account.books.first().items)
                    all += item.tags.contains("mine/all of them") ? std::string(item.name.c_str()) + " " : "";
                return all;
            });
            // Compares the whole list, so a missing Anna fails as much as an Aaron or a Zoe that
            // got the tag by its place.
            return tagged == wanted;
        })) << tagged;
    });
}

// A relay may number the entries of each book for itself.
TEST_F(address_book_page, selects_nothing_in_another_book) {
    fill(3);
    relay.add(relay.add_book("Yard"), {test_item("Zoe", 123456789)});
    auto& books = relay.account.books;
    // Gives Zoe the same key as Anna 001 in the other book, so a selection that remembered nothing
    // but keys would find Zoe selected after the change of books.
    books.last().items.first().item_id = books.first().items.first().item_id;
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1));
        desktop.click("Work");
        desktop.click("Yard");
        desktop.wait_for("Zoe, 123456789, Offline");
        desktop.press("Delete");
        sleep_ms(500); // it would have gone by now
        EXPECT_TRUE(is_in_last_book("Zoe"));
    });
}

// The relay refuses the name, and he reads that only when he has turned to the other book.
TEST_F(address_book_page, renames_nothing_in_another_book) {
    fill(1);
    relay.add(relay.add_book("Yard"), {test_item("Zoe", 123456789)});
    auto& books = relay.account.books;
    // The same key again, so that the refused name for Anna 001 would seem to fit Zoe.
    books.last().items.first().item_id = books.first().items.first().item_id;
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(row(1));
        test_windows().thread.send([&] { relay.refusal = vorlix_roster_limit; });
        desktop.press("F2");
        desktop.type("Berta");
        desktop.press("Return");
        desktop.wait_for("OK");
        desktop.click("Work");
        desktop.click("Yard");
        // Closing the message opens the name field again in the book where it began. Here another
        // one is shown, so the name has to be dropped and no field may be left open.
        desktop.click("OK");
        desktop.wait_for("Zoe, 123456789, Offline");
        EXPECT_FALSE(ask([&] { return page->has_dialog(); }));
    });
}

// While the menu is open, somebody else deletes that one, and the next has its place.
TEST_F(address_book_page, deletes_no_tag_but_the_clicked_one) {
    fill(3);
    roster_item_t other = test_item("Zoe", 123456789);
    // A second tag on another entry, which takes the place of "office" once that is gone.
    other.tags.push("yard");
    relay.add(book, {other});
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("yard 1");
        desktop.click("office", 3);
        desktop.wait_for("Delete");
        test_windows().thread.send([&] {
            vorlix::roster_request_t request(vorlix::roster_request_kind_t::delete_multiple_roster_tags,
                                             book);
            // The whole path of the tag. As "attic" was the only branch of "office", both
            // disappear from the column.
            request.tag_names.push("office/attic");
            relay.change(request);
        });
        EXPECT_TRUE(eventually([&] { return !desktop.shows("office"); }));
        // The menu was opened for "office" and is still there. The click has to be for that tag or
        // for nothing, and not for "yard", which now stands in its place.
        desktop.click("Delete");
        desktop.press("Delete"); // the key, likewise
        sleep_ms(500);           // it would have gone by now
        EXPECT_TRUE(ask([&] { return relay.account.books.first().items.last().tags.contains("yard"); }));
    });
}

// Both have the tag, but only one is meant.
TEST_F(address_book_page, asks_about_the_book_that_it_shows) {
    fill(6);
    relay.add_book("Yard");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("office", 3);
        desktop.click("Delete");
        desktop.wait_for("Yes");
        desktop.click("Work");
        desktop.click("Yard");
        // Turning to Yard has to take the question away, or a late "Yes" would be an answer about
        // a book that is no longer shown.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Yes"); }));
    });
}

// Appends to the string behind the pointer and calls itself for the children of a container, in
// the form that gtk_container_foreach() needs. The tooltip counts too, as a button with only a
// picture has no other text.
void add_names(GtkWidget* widget, void* names) { // its texts and tooltips
    gchar* const tooltip = gtk_widget_get_tooltip_text(widget);
    *static_cast<std::string*>(names) += tooltip ? tooltip : "";
    // GTK hands out a copy of the tooltip, or null without one, which g_free() takes as well. The
    // text of a label stays the label's own and is not freed.
    g_free(tooltip);
    if (GTK_IS_LABEL(widget))
        *static_cast<std::string*>(names) += gtk_label_get_text(GTK_LABEL(widget));
    else if (GTK_IS_CONTAINER(widget))
        gtk_container_foreach(GTK_CONTAINER(widget), add_names, names);
}

// Goes through the main tasks by keys alone: making a book, adding, tagging, filtering, renaming,
// searching and calling.
TEST_F(address_book_page, needs_no_mouse) {
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        // Describes what has the keyboard by the texts in it. The result is empty when nothing has
        // it, or only something that can't be reached by keys.
        const auto focus = [&] {
            return ask([&] {
                GtkWidget* widget = gtk_window_get_focus(GTK_WINDOW(gtk_widget_get_toplevel(content.gtk())));
                std::string names;
                if (widget && !gtk_widget_get_can_focus(widget)) // it only holds the keyboard
                    return names;
                // Goes outwards until there is some text. A field without a label of its own is
                // thus known by what surrounds it.
                for (; widget && names.empty(); widget = gtk_widget_get_parent(widget))
                    add_names(widget, &names);
                return names;
            });
        };
        const auto go_to = [&](const std::string& text) {
            std::string seen;
            // Looks before it presses Tab, so it stays where it is if the text already fits. The
            // limit of 40 ends a round that does not lead there, and the error then lists each
            // stop on the way.
            for (int step = 0; step < 40; ++step) {
                const std::string now = focus();
                if (now.find(text) != std::string::npos)
                    return;
                seen += "\n" + now;
                desktop.press("Tab");
            }
            throw std::runtime_error("No key leads to " + text + ":" + seen);
        };
        const auto press = [&](std::initializer_list<const char*> keys) {
            for (const char* const key : keys)
                desktop.press(key);
        };
        go_to("Add Entry...");
        press({"space"});
        desktop.wait_for("There is no address book yet.");
        press({"space"});
        desktop.wait_for("Create new Address Book...");
        press({"Down", "Return"});
        desktop.wait_for("New Name:");
        desktop.type("Work");
        press({"Return"});
        desktop.wait_for("New Address:");
        desktop.type("123456789;10.0.0.1;5");
        press({"Tab"});
        desktop.type("Anna;Berta;Carla");
        press({"Return"});
        desktop.wait_for("Anna, 123456789, Offline");

        go_to("Search");
        press({"Down", "Home", "shift+Down", "Menu"}); // Anna and Berta
        desktop.wait_for("Manage Tags");
        // Counts from the end of the menu: one step to the last item and four up lead to "Manage
        // Tags". A new item in between changes this count.
        press({"End", "Up", "Up", "Up", "Up", "Return"});
        desktop.wait_for("Tags for Anna, Berta");
        desktop.type("north");
        press({"Return"});
        desktop.wait_for("north");
        press({"Escape"});
        desktop.wait_for("north 2");
        go_to("Find a tag");
        // Tab leads from the field to the tags below it, Home to the first one, and the space
        // filters by it. Carla is the one without "north" and has to go.
        press({"Tab", "Home", "space"});
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Carla, 5, Offline"); }));
        go_to("Show all entries");
        press({"space"});
        desktop.wait_for("Carla, 5, Offline");

        go_to("Kelvane ID");
        press({"space"});
        go_to("Search");
        press({"Down", "Home", "F2", "ctrl+a"});
        desktop.type("Zoe");
        press({"Return"});
        EXPECT_TRUE(eventually([&] { return names() == "Zoe Berta Carla "; })) << names();
        go_to("Search");
        desktop.type("car");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Berta, 10.0.0.1, Not Monitored"); }));
        press({"Return", "Return"});
        // Of the three only Carla is left by "car", and her address is 5.
        EXPECT_TRUE(eventually([&] { return calls == "5 "; })) << calls;
    });
}

// At each form, the relay refuses first. Then it is silent until it dies, then it dies after it has agreed.
TEST_F(address_book_page, keeps_each_form_until_the_relay_agrees) {
    relay.add(relay.add_book("Work"), {test_item("Anna", 100000001)});
    relay.add_book("Yard");
    open_page();
    const auto books = [&] {
        std::string all;
        for (const auto& each : relay.account.books) {
            all += std::string(each.head.book_name.c_str()) + ":";
            for (const roster_item_t& item : each.items) {
                all += " " + std::string(display_text(item).c_str());
                for (const string_t& tag : item.tags)
                    all += std::string("#") + tag.c_str();
            }
            all += "\n";
        }
        return all;
    };
    // Each form works on what the one before has left: Cellar is made, renamed to Base, given an
    // entry, and so on. The order matters therefore, and "books" is the state after the form has
    // been accepted.
    const struct {
        std::vector<const char*> clicks; // that open it; the last but one by the right button
        const char *sign, *typed, *books;
    } forms[] = {
        {{"Work", "Create new Address Book..."}, "New Name:", "Cellar", "Work: Anna\nYard:\nCellar:\n"},
        {{"Cellar", "Manage Address Books..."}, "Apply", "Base", "Work: Anna\nYard:\nBase:\n"},
        {{"Add Entry..."}, "New Address:", "10.0.0.1", "Work: Anna\nYard:\nBase: 10.0.0.1\n"},
        {{"10.0.0.1, Not Monitored", "Manage Tags"},
         "Available Tags",
         "new",
         "Work: Anna\nYard:\nBase: 10.0.0.1#new\n"},
        {{"new 1", "Rename"}, "New Name:", "old", "Work: Anna\nYard:\nBase: 10.0.0.1#old\n"},
        {{"10.0.0.1, Not Monitored", "Move to Address Book..."},
         "New Address:",
         "10.0.0.1",
         "Work: Anna 10.0.0.1#old\nYard:\nBase:\n"},
    };
    use_windows([&](test_desktop_t& desktop) {
        const auto set = [](auto&& change) { test_windows().thread.send(change); };
        for (const auto& [clicks, sign, typed, wanted] : forms) {
            SCOPED_TRACE(clicks.back());
            const std::string before = ask(books);
            const bool has_menu = clicks.size() == 2 && std::string(clicks[0]).find("1") != std::string::npos;
            for (const char* const text : clicks)
                desktop.click(text, has_menu && text == clicks.front() ? 3 : 1);
            desktop.wait_for(sign);
            if (std::string(clicks.back()).starts_with("Move"))
                desktop.press("Tab"); // from the choice of a book
            // Replaces what the form has filled in, as the old name of a book or the address of
            // the entry to be moved.
            desktop.press("ctrl+a");
            desktop.type(typed);
            set([&] { relay.refusal = vorlix_roster_limit; });
            desktop.press("Return");
            EXPECT_TRUE(eventually([&] { return desktop.mentions("There is no room for more entries."); }));
            EXPECT_TRUE(desktop.shows(typed));
            set([&] {
                // The second try is accepted by nobody and refused by nobody, so the form has to
                // say that it waits.
                relay.refusal = result_success;
                relay.is_silent = true;
            });
            desktop.press("Return");
            desktop.wait_for("Waiting for the answer of the server...");
            set([&] {
                // Ends the silence before the connection is cut, so that the relay answers when it
                // is back. The request that was waiting is lost, and the form has to say so and
                // keep its text.
                relay.is_silent = false;
                set_service(false);
                set_service(true);
            });
            EXPECT_TRUE(
                eventually([&] { return desktop.mentions("Kelvane is not connected to the server."); }));
            EXPECT_TRUE(desktop.shows(typed));
            // A request without an answer must not have changed anything, or the third try would
            // do it twice.
            EXPECT_EQ(ask(books), before);
            set([&] { relay.loses_answers = true; });
            desktop.press("Return");
            // This time the relay makes the change and only its answer is lost. The books have to
            // show it exactly once, and the form must not stay open as if it had failed.
            EXPECT_TRUE(eventually([&] { return ask(books) == wanted; })) << ask(books);
            set([&] { relay.loses_answers = false; });
            // The form for tags stays open after a tag was added, so it is closed by hand; the
            // others close by themselves.
            if (clicks.back() == std::string("Manage Tags"))
                desktop.press("Escape");
            desktop.wait_for("Add Entry...");
            EXPECT_TRUE(eventually([&] { return !desktop.shows(sign); }));
        }
    });
}

// He has crossed one out, renamed another, and doesn't want to lose the first one after all.
TEST_F(address_book_page, renames_a_book_without_deleting_another) {
    relay.add_book("Work");
    relay.add_book("Yard");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Work");
        desktop.click("Manage Address Books...");
        desktop.wait_for("Apply");
        // From the name of Work to the cross beside it. The keys after the space then go to the
        // name of Yard, which becomes "Base".
        desktop.press("Tab");
        desktop.press("space"); // on the cross
        desktop.press("ctrl+a");
        desktop.type("Base");
        desktop.click("Apply");
        // Refuses the deletion of Work that Apply asks about. The second Apply must not ask or
        // delete, but still has to carry out the other change: Work stays and Yard is Base.
        desktop.click("No");
        desktop.click("Apply");
        const auto books = [&] {
            std::string all;
            for (const auto& each : relay.account.books)
                all += std::string(each.head.book_name.c_str()) + " ";
            return all;
        };
        EXPECT_TRUE(eventually([&] { return ask(books) == "Work Base "; })) << ask(books);
    });
}

// Somebody clicks faster than the relay answers.
TEST_F(address_book_page, turns_a_page_with_each_click) {
    fill(25);
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("1/3");
        // No answer comes after this, so "3/3" can only come from the click itself.
        test_windows().thread.send([&] { relay.is_silent = true; });
        desktop.click("Last page");
        desktop.wait_for("3/3");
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
        // The third page has Anna 021 to 025, and Ctrl+A takes just these five. Twenty remain,
        // which fill two pages, so the page has to step back from 3 to 2, where Anna 020 is the
        // last.
        desktop.click(row(25));
        desktop.press("ctrl+a");
        desktop.press("Delete");
        desktop.click("Yes");
        desktop.wait_for("2/2");
        desktop.wait_for(row(20));
        desktop.click("Search");
        // Fits Anna 001 to 009, nine entries and so a single page. The search has to begin at the
        // first page, though the second was shown.
        desktop.type("Anna 00");
        desktop.wait_for("1/1");
        desktop.wait_for(row(9));
    });
}

// Sets the screen in its constructor. As the first base of the class below it is built before the
// test window, which then finds the small screen.
struct narrow_screen_t {
    narrow_screen_t() { test_screen = {640, 400}; }
};
class book_on_a_narrow_screen : narrow_screen_t, public address_book_page {};

TEST_F(book_on_a_narrow_screen, has_all_of_its_tools) {
    // A name that is much too long for the bar, so that the tools beside it have to make do with
    // little room.
    relay.add_book("Our own servers, and those of the branch in the north");
    open_page();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Entries per page");
        // Waits until no text is cut off, and names those that are if it stays so.
        EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << cut_texts();
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
    });
}

} // namespace
} // namespace app
