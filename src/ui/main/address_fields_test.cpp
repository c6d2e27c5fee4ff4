/*
 * Plays a user at a test desktop who types, clicks and presses keys, and checks which address the
 * main window calls, or which addresses it opens in windows of their own. The hosts made by the
 * tests stand for the other side: they hear the call, let the user in or end the session. What
 * belongs to the window is read and changed through the thread of the windows, while the test
 * itself waits for texts on the screen. Several tests need a running session first, since a call
 * from there takes another way than one from the start page.
 */
#include <random>

#include "roster/session_comments.h"
#include "ui/main/test_main_window.h"
#include "ui/main/test_nearby.h"
#include "ui/roster/address_book_page.h"

namespace app {
namespace {

class address_fields : public main_window_test_t {
protected:
    // One computer is nearby from the start, and it isn't among the contacts that know() writes. A
    // suggestion with its number can thus come from the neighbours alone.
    address_fields() {
        service_.set_service(&nearby);
        nearby.tell({300000000});
    }
    // The service belongs to the base class and outlives the member nearby, so it has to let go of
    // it here.
    ~address_fields() override { service_.set_service(nullptr); }

    // Writes the whole list anew: two fixed contacts, one with a number and one with just an
    // address, then count computers whose numbers are 7 apart. Computer 90 gets 200000000 + 90 * 7
    // = 200000630.
    void know(uint32_t count) {
        string_t calls = "office@kl,123456789,Office,fav;10.0.0.7,,Workshop,";
        for (uint32_t i = 0; i < count; ++i)
            calls += string_format(";%u,%u,Computer %u,", 200000000 + i * 7, 200000000 + i * 7, i);
        settings.write(layer_id_t::user, "kl.roster.items", calls);
    }
    std::string called() {
        std::string address;
        // The text is copied on the thread of the windows, so that the caller gets a string of its
        // own and no view into what the window may change.
        test_windows().thread.send([&] { address = window().called().view(); });
        return address;
    }
    std::vector<std::string> opened_windows() {
        std::vector<std::string> addresses;
        test_windows().thread.send([&] { addresses = opened; });
        return addresses;
    }

    nearby_service_t nearby;
};

TEST_F(address_fields, suggest_computers_and_call_what_is_meant) {
    know(100);
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Remote Device");
        EXPECT_FALSE(desktop.shows("Workshop") && desktop.shows("10.0.0.7 ")); // nothing opens by itself
        struct row_t {
            const char* typed;
            std::vector<const char*> keys; // or, with a blank, a text to click
            const char* called;
        };
        // Down takes the first row, and Up from there gives the choice up, so that Return calls
        // "wor" again. BackSpace after Down searches anew, which drops the choice as well: "wo" is
        // called, though Workshop still fits. For "123 456" the blank is left out, which finds
        // 123456789, and the call goes to the address of that contact. "computer 90" is found with
        // its blank, as the names have one.
        const row_t rows[] = {
            {"wor", {"Return"}, "wor"}, // what is typed, whatever fits
            {"wor", {"Down", "Return"}, "10.0.0.7"},
            {"wor", {"Down", "Up", "Return"}, "wor"},
            {"wor", {"Down", "BackSpace", "Return"}, "wo"},
            {"123 456", {"Down", "Return"}, "office@kl"},
            {"pc-3000", {"Down", "Return"}, "300000000"}, // who is nearby
            {"off", {" Connect"}, "off"},
            {"computer 90", {" Computer 90, 200000630, Unknown"}, "200000630"},
            // By an input method, which writes "9" for "u39": Return ends that first.
            {"12345678", {"ctrl+shift+u", "3", "9", "Return", "Return"}, "123456789"},
            {"12345678", {"ctrl+shift+u", "3", "9", " Connect"}, "12345678u39"}, // as the field says
            {"computer 90", {"ctrl+shift+u", "3", " Computer 90, 200000630, Unknown"}, "200000630"},
        };
        for (const row_t& row : rows) {
            // The host of the row before has ended its call, so each row gets a new one, made
            // before the keys that call it.
            test_other_host_t& host = make_host();
            desktop.press("ctrl+a");
            desktop.press("BackSpace");
            desktop.type(row.typed);
            for (const std::string key : row.keys)
                key[0] == ' ' ? desktop.click(key.substr(1)) : desktop.press(key);
            EXPECT_TRUE(eventually([&] { return called() == row.called; })) << row.typed << ": " << called();
            EXPECT_TRUE(host.hears("call"));
            // The rejection brings up a message. Once that is closed and the start page is back,
            // the next row can type into the field again.
            host.tell(local::end_t(tramix_rejected));
            desktop.click("OK");
            desktop.wait_for("Remote Device");
        }
    });
}

// Whom he sees already, he may meet again in his address book.
TEST_F(address_fields, lead_back_to_the_computer_that_is_seen) {
    use_windows([&](test_desktop_t& desktop) {
        call().let_in(peer::own_version_record(), {});
        wait_for_picture();
        test_windows().thread.send([&] {
            page_frame_t& frame = window();
            frame.show_page(main_page_kind_t::settings);
            frame.call("10.0.0.2");
        });
        // The session must have come to the front before the list of windows is looked at: an
        // empty list right after the call would prove nothing.
        desktop.wait_for("Actions");
        EXPECT_TRUE(opened_windows().empty());
    });
}

// The field says again whom he sees, and nobody has written that.
TEST_F(address_fields, suggest_nothing_after_a_call_from_a_session) {
    use_windows([&](test_desktop_t& desktop) {
        call().let_in(peer::own_version_record(), {});
        wait_for_picture();
        // A call from within a session opens another window, and the field goes back to the
        // address of this session. That change comes from the program, so it must not count as
        // typing.
        test_windows().thread.send([&] {
            page_frame_t& frame = window();
            frame.call("10.0.0.3");
        });
        EXPECT_EQ(opened_windows(), std::vector<std::string>{"10.0.0.3"});
        sleep_ms(500); // a popup would be there by now
        // This row belongs to the popup and is visible there as long as a session runs, so it
        // would give away a popup that has opened.
        EXPECT_FALSE(desktop.shows("Close Session"));
    });
}

// Who has been seen sees the other computer now. Nobody has typed its address.
TEST_F(address_fields, tell_whom_he_sees_after_the_sides_were_switched) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = make_host();
        test_windows().thread.send(
            [&] { host.open([&](link_end_t link) { window().show_session(std::move(link)); }); });
        // Nobody has called an address here: what the field says can come only from what the host
        // tells about itself.
        local::host_t known;
        known.host.is_verified = true;
        known.host.id = 123456789;
        known.host.address = "office@kl";
        host.tell(known);
        EXPECT_TRUE(eventually([&] { return called() == "office@kl"; }));
        // called() reads what the window holds; this counts the texts on the screen, where the
        // address has to stand exactly twice.
        EXPECT_TRUE(eventually([&] {
            return std::ranges::count(desktop.shown(), "office@kl", &test_desktop_t::shown_t::text) == 2;
        }));
        desktop.click("Add to Favorites");
        desktop.wait_for("Remove from Favorites");
    });
}

// Whose files he has open, he may want to see, too.
TEST_F(address_fields, call_for_the_screen_beside_a_session_for_files) {
    use_windows([&](test_desktop_t&) {
        // The session is for files, so a call to the same address opens a window, whereas a
        // session for the screen would just be brought to the front.
        call(files_call);
        test_windows().thread.send([&] {
            page_frame_t& frame = window();
            frame.call("10.0.0.2");
        });
        EXPECT_EQ(opened_windows(), std::vector<std::string>{"10.0.0.2"});
    });
}

// From another page, too, he is asked for his comment where he sees it.
TEST_F(address_fields, close_a_session_that_is_behind) {
    // The tests that wait for the question about a comment add this feature before the call, and
    // their host tells a number before the session ends.
    features.push_back(feature<session_number_t>());
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {});
        local::session_number_t number;
        number.number = 7;
        host.tell(number);
        wait_for_picture();
        const char* const privacy = "Privacy mode on remote screen deactivated";
        desktop.wait_for(privacy);
        // The place is taken while the session is in front, and used after another page has been
        // shown: the tab has to stay where it is.
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::welcome); });
        desktop.wait_for("Welcome");
        desktop.click(point_t{tab.left - 35, tab.center().y}); // its cross
        desktop.wait_for("Leave a comment on this session. You can read it later at https://my.kelvane.com");
        EXPECT_FALSE(desktop.shows("Actions")); // they would take the place of what he writes
        EXPECT_FALSE(desktop.shows(privacy));   // nor is there a screen any more
    });
}

// What he writes after a call that nobody takes would replace the one on the session before.
TEST_F(address_fields, ask_for_a_comment_on_each_session_once) {
    features.push_back(feature<session_number_t>());
    use_windows([&](test_desktop_t& desktop) {
        const char* const question =
            "Leave a comment on this session. You can read it later at https://my.kelvane.com";
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {});
        local::session_number_t number;
        number.number = 7;
        host.tell(number);
        wait_for_picture();
        host.tell(local::end_t(tramix_user_close));
        desktop.wait_for(question);
        // The next host has to be there before Retry is clicked, since that click makes the call
        // it is to hear.
        test_other_host_t& busy = make_host();
        desktop.click("Retry");
        // Without the call there is nothing to reject, so the scene ends here; ASSERT leaves the
        // lambda, not the whole test.
        ASSERT_TRUE(busy.hears("call"));
        busy.tell(local::end_t(tramix_rejected));
        desktop.wait_for("Session Rejected");
        EXPECT_FALSE(desktop.shows(question));
    });
}

// The window would end with its session, and the other user hangs up.
TEST_F(address_fields, leave_the_form_in_front_in_which_somebody_writes) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = make_host();
        test_windows().thread.send(
            [&] { window().call(session_t::call_t{.address = "10.0.0.2", .password = {}}, true); });
        host.let_in(peer::own_version_record(), {});
        wait_for_picture();
        test_windows().thread.send([&] {
            page_frame_t& frame = window();
            roster_item_t item;
            item.cid = 123456789;
            // The item is handed over before the page is shown, so that the form finds it when it
            // opens.
            frame.computers().to_add = {item};
            frame.show_page(main_page_kind_t::address_book, address_book_page_t::adding);
        });
        desktop.wait_for("New Address:");
        host.tell(local::end_t(tramix_user_close));
        // The end of the session has to arrive first. Looking for the form at once would succeed
        // even if it were closed a moment later.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("10.0.0.2"); })); // its tab
        EXPECT_TRUE(desktop.shows("New Address:"));
    });
}

TEST_F(address_fields, show_over_a_session_what_a_suggestion_asks) {
    know(1);
    use_windows([&](test_desktop_t& desktop) {
        call().let_in(peer::own_version_record(), {});
        wait_for_picture();
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        // The field has no text to aim at, so its place is reckoned from the tab: 30 below its
        // lower edge.
        desktop.click(point_t{tab.left, tab.bottom + 30}); // into the field
        desktop.press("ctrl+a");
        desktop.type("computer 0");
        desktop.click("Computer 0, 200000000, Unknown", 3);
        desktop.click("Setup TCP-Tunneling");
        desktop.wait_for("Add tunnel");
    });
}

// Somebody types one address after the other, faster than anybody can, with slips, and by an input method.
// All the while others come and go. In a session, each address gets a window of its own.
TEST_F(address_fields, call_exactly_what_they_say) {
    // The numbers run from 200000000 to 200069993 in steps of 7, and the typed ones lie in the
    // same range. So there are suggestions while typing, and about one address in seven is itself
    // a contact.
    know(10000);
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {});
        wait_for_picture();
        // The thread is declared inside the scene: leaving it asks the thread to stop and waits
        // for it, before anything it uses is gone.
        const std::jthread others([&](const std::stop_token& end) {
            for (uint32_t i = 0; !end.stop_requested(); ++i) {
                nearby.tell({200000000 + i % 9, 400000000 + i % 7, 210000000});
                if (i % 50 == 0)
                    know(10000 - i % 50);
                sleep_ms(5);
            }
        });
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        desktop.click(point_t{tab.left, tab.bottom + 30}); // into the field
        // The fixed seed gives the same addresses and slips in each run, so a failure can be
        // repeated.
        std::mt19937 random(4);
        std::vector<std::string> wanted;
        for (int round = 0; round < 50; ++round) {
            const std::string address = std::to_string(200000000 + random() % 70000);
            // From 100 to 999 it has three digits, as many as the BackSpace keys that remove it.
            // For 200012345 and the slip 678, "20001678" is typed, cut back to "20001" and
            // completed with "2345".
            const std::string slip = std::to_string(100 + random() % 900);
            // One run of the tool does the whole round, without pauses between its steps. "--args
            // 1" ends the typed text after one word; otherwise the following commands would be
            // typed, too.
            std::vector<std::string> keys = {"xdotool",
                                             "key",
                                             "ctrl+a",
                                             "type",
                                             "--delay",
                                             "3",
                                             "--args",
                                             "1",
                                             address.substr(0, 5) + slip,
                                             "key",
                                             "--delay",
                                             "3",
                                             "BackSpace",
                                             "BackSpace",
                                             "BackSpace"};
            if (round % 3 == 0) { // the next digit by an input method: "u35" for "5"
                // For 200012345 the code is "u32", which stands for "2". Return ends the input
                // method here and must not call yet; "345" follows, and the last Return makes the
                // call.
                keys.insert(keys.end(), {"ctrl+shift+u", "3", address.substr(5, 1), "Return"});
                keys.insert(keys.end(), {"type", "--delay", "3", "--args", "1", address.substr(6)});
            } else {
                keys.insert(keys.end(), {"type", "--delay", "3", "--args", "1", address.substr(5)});
            }
            keys.insert(keys.end(), {"key", "Return"});
            desktop.run(keys);
            wanted.push_back(address);
        }
        // The windows open later than the keys are pressed, so their number is awaited first. The
        // comparison then also shows that the order is right and no address was mixed with a
        // suggestion.
        EXPECT_TRUE(eventually([&] { return opened_windows().size() == wanted.size(); }));
        EXPECT_EQ(opened_windows(), wanted);
    });
}

} // namespace
} // namespace app
