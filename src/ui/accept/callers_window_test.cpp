#include "base/system/clocks.h"
#include "recordings/recording_control.h"
#include "ui/accept/test_callers_window.h"
#include "ui/test_pauses.h"
#include "ui/test_spoken.h"
#include "ui/toolkit/scale.h"

namespace app {
namespace {

using enum permission_id_t;
using callers_window = callers_window_test_t;

// What the user has let him in with; before that the backend only tells what it asks about.
TEST_F(callers_window, lets_the_user_decide_and_end_it) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        viewer->ask();
        desktop.wait_for("Alice");
        desktop.wait_for("Default");
        desktop.click("Allow to take control");
        desktop.wait_for("Custom Permissions");
        desktop.click("Accept");
        ASSERT_TRUE(eventually([&] { return acceptance(*viewer) != nullptr; }));
        EXPECT_FALSE(acceptance(*viewer)->profile.has(input));
        viewer->enter();
        ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
        bring_back(desktop);
        desktop.move(desktop.wait_for("more...").place.center());
        desktop.wait_for("Control my device's keyboard and mouse");
        desktop.click("Disconnect");
        desktop.wait_for("Close");
        EXPECT_TRUE(viewer->wait_for<local::end_t>());
        desktop.click("Close");
        EXPECT_TRUE(eventually([&] { return is_unused.load(); }));
    });
}

// Who doesn't see the window hears the same, each thing once.
TEST_F(callers_window, tells_screen_readers_who_comes_and_goes) {
    announcements_t heard;
    use_windows([&](test_desktop_t& desktop) {
        const auto say = [&] {
            std::string texts;
            test_windows().thread.send([&] { texts = heard.texts; });
            return texts;
        };
        auto viewer = host.connect();
        viewer->ask();
        desktop.wait_for("Accept");
        desktop.turn_to("Kelvane");
        const std::string question = say();
        EXPECT_TRUE(question.ends_with("would like to view your desk.\n")) << question;
        EXPECT_TRUE(eventually([&] { // now that he has turned to the window
            std::string focus;
            test_windows().thread.send([&] { focus = spoken_focus(); });
            return focus.find("would like to view your desk.") != std::string::npos;
        }));
        desktop.press("shift+Tab");
        desktop.press("shift+Tab");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return acceptance(*viewer) != nullptr; }));
        viewer->enter();
        EXPECT_TRUE(viewer->wait_for<peer::batch_t>());
        viewer.reset();
        EXPECT_TRUE(eventually([&] { return say().find("Disconnected from") != std::string::npos; }));
        const std::string news = say().substr(question.size());
        EXPECT_EQ(std::ranges::count(news, '\n'), 2) << news;
        EXPECT_NE(news.find(": Connected to"), std::string::npos) << news;
    });
}

TEST_F(callers_window, tells_when_the_recording_of_a_caller_ends) {
    host.features.push_back(feature<recording_control_t>());
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = let_in(desktop);
        viewer->tell_service_end(local::recording_state_t(local::recording_state_t::failed));
        bring_back(desktop);
        desktop.wait_for("The session is no longer being recorded. Please check that the folder for "
                         "recordings exists, that you may write to it, and that the disk is not full.");
    });
}

// He has accepted one more than this computer takes. "The remote desk" would be that of the caller.
TEST_F(callers_window, speaks_of_no_remote_desk_that_is_his_own) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        viewer->ask();
        desktop.wait_for("Accept");
        viewer->tell_service_end(local::end_t(tramix_incoming_limit_reached));
        desktop.wait_for("The session has ended.\nStatus: tramix_incoming_limit_reached");
    });
}

// Nobody has answered. The network is as good as before.
TEST_F(callers_window, tells_who_has_waited_in_vain) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        viewer->ask();
        desktop.wait_for("Accept");
        viewer->tell_service_end(local::end_t(result_timeout));
        desktop.wait_for("Session request canceled");
    });
}

// Whoever works in a large window wouldn't see that somebody waits.
TEST_F(callers_window, stays_in_front_until_he_decides) {
    use_windows([&](test_desktop_t& desktop) {
        const child_process_t paper = desktop.start({"xterm", "-T", "paper", "-geometry", "200x60+0+0"});
        desktop.wait_for_window("paper");
        const auto viewer = host.connect();
        viewer->ask();
        desktop.wait_for("Accept");
        desktop.click(point_t{5, 700}); // on the paper, which comes to the front of all others
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*viewer) != nullptr; }));
    });
}

// He has left the window open, and works on another workspace by now.
TEST_F(callers_window, comes_to_his_workspace) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = host.connect();
        first->ask();
        desktop.wait_for("Accept");
        first->tell_service_end(local::end_t(tramix_user_close));
        desktop.wait_for("Close");
        desktop.run({"xdotool", "set_num_desktops", "2", "set_desktop", "1"});
        const auto next = host.connect();
        next->ask();
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*next) != nullptr; }));
        desktop.run({"xdotool", "set_desktop", "0"});
    });
}

// Somebody writes without a pause, here and elsewhere. Space and Return would press what has the focus.
TEST_F(callers_window, lets_nobody_in_by_a_stray_key) {
    use_windows([&](test_desktop_t& desktop) {
        const std::string path = desktop.path("text");
        const child_process_t paper =
            desktop.start({"xterm", "-T", "paper", "-geometry", "40x8-0-0", "-e", "cat >" + path});
        desktop.click(desktop.wait_for_window("paper").center());
        const std::string line = "so I go on writing \n";
        std::string text = line;
        desktop.type(line);
        const auto first = host.connect();
        first->ask();
        for (int i = 0; i < 8; ++i) {
            desktop.type(line);
            text += line;
        }
        desktop.wait_for("Accept");
        EXPECT_TRUE(eventually([&] { return read_file(path) == text; })) << read_file(path);

        EXPECT_FALSE(acceptance(*first));
        EXPECT_FALSE(first->last<local::end_t>());

        // He has the window in front of him, and writes there while the next one calls. What his keys do to
        // the one whom he sees is his own doing.
        desktop.click("Alice");
        std::string keys;
        for (int i = 0; i < 200; ++i)
            keys += "\t \n";
        const test_pauses_t pauses;
        std::thread writer([&] { desktop.type(keys); });
        const auto second = host.connect();
        second->ask();
        writer.join();
        EXPECT_TRUE(pauses.were_long() || !acceptance(*second));
        EXPECT_TRUE(pauses.were_long() || !second->last<local::end_t>());
    });
}

// It becomes an icon when the user has accepted, and the next one calls at that very moment.
TEST_F(callers_window, is_there_for_the_next_one) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = host.connect();
        const auto next = host.connect();
        first->ask();
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*first) != nullptr; }));
        next->ask();
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*next) != nullptr; }));
    });
}

// He is writing to the first one there. When he has let in the next one, the icon has nothing to tell him.
TEST_F(callers_window, calls_nobody_who_was_there) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = let_in(desktop);
        bring_back(desktop);
        const auto next = host.connect();
        next->ask();
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*next) != nullptr; }));
        EXPECT_TRUE(eventually([&] { return !is_urgent(desktop); }));
    });
}

// Each time, a page stays to tell of it.
// Who has been let in makes it an icon, but not while somebody else waits there; and the same click doesn't
// let him in, too.
TEST_F(callers_window, stays_for_who_still_waits) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = host.connect(), next = host.connect();
        first->ask();
        desktop.wait_for("Accept");
        next->ask();
        EXPECT_TRUE(eventually([&] { return host.sessions() == 2; }));
        sleep(1);
        const point_t accept = desktop.wait_for("Accept").place.center();
        desktop.move(accept);
        const stopwatch_t time;
        desktop.run({"xdotool", "click", "--repeat", "4", "--delay", "20", "1"});
        if (time.elapsed() > 500'000) // a later click counts
            return;
        EXPECT_TRUE(eventually([&] { return acceptance(*first) || acceptance(*next); }));
        sleep(1);
        EXPECT_NE(acceptance(*first) != nullptr, acceptance(*next) != nullptr);
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*first) && acceptance(*next); }));
    });
}

// "Close" has stood where "Accept" of who still waits is now.
TEST_F(callers_window, lets_nobody_in_by_the_second_click_of_two) {
    use_windows([&](test_desktop_t& desktop) {
        const auto waiting = host.connect();
        waiting->ask();
        desktop.wait_for("Accept");
        auto other = host.connect();
        other->ask(true, 123456789);
        desktop.wait_for("Connecting to - (identity verified)...");
        other = nullptr;
        desktop.wait_for("Close");
        sleep(1); // the shield is down
        desktop.move(desktop.wait_for("Close").place.center() - point_t{60, 0});
        const stopwatch_t time;
        desktop.run({"xdotool", "click", "--repeat", "2", "--delay", "150", "1"});
        if (time.elapsed() > 500'000) // a later click counts
            return;
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Close"); }));
        sleep(1);
        EXPECT_FALSE(acceptance(*waiting));
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*waiting) != nullptr; }));
    });
}

// Else nobody could turn to the last ones.
TEST_F(callers_window, fits_on_the_screen_with_many_callers) {
    use_windows([&](test_desktop_t& desktop) {
        std::vector<std::unique_ptr<test_visitor_t>> callers;
        for (const size_t count : {10u, 15u}) {
            while (callers.size() < count) {
                callers.push_back(host.connect());
                callers.back()->ask();
            }
            EXPECT_TRUE(eventually([&] { return host.sessions() == count; }));
            desktop.wait_for("Accept");
            sleep(1);
            EXPECT_LT(desktop.wait_for_window("Kelvane").width(), 1000) << count;
        }
    });
}

// Who needs large letters on a small laptop reads who it is, too, before he decides.
TEST_F(callers_window, covers_nothing_on_a_low_screen) {
    set_ui_dpi(2 * test_dpi()); // all but the letters is twice as high
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        viewer->ask();
        desktop.wait_for("Accept");
        EXPECT_TRUE(eventually([&] { // the window may still be moved, since it has just come
            const rect_t accept = desktop.wait_for("Accept").place;
            const rect_t wish = desktop.wait_for("would like to view your desk.").place;
            const auto profile = desktop.find("Default"); // or he scrolls to it
            return desktop.wait_for_window("Kelvane").contains_rect(accept) &&
                   (!profile || profile->place.top > wish.bottom);
        }));
        desktop.click("Accept");
        EXPECT_TRUE(eventually([&] { return acceptance(*viewer) != nullptr; }));
    });
    set_ui_dpi(test_dpi());
}

TEST_F(callers_window, has_room_for_who_calls_again_and_again) {
    use_windows([&](test_desktop_t& desktop) {
        int width = 0;
        for (int call = 0; call < 8; ++call) {
            auto viewer = host.connect();
            viewer->ask();
            desktop.wait_for("Accept");
            if (call == 3) // as many tabs as stay
                width = desktop.wait_for_window("Kelvane").width();
            viewer = nullptr;
            desktop.wait_for("Close");
        }
        EXPECT_EQ(desktop.wait_for_window("Kelvane").width(), width);
    });
}

// Nor does his name bring lines that look like the window's own, or push its buttons off the screen.
TEST_F(callers_window, gives_a_name_one_line) {
    use_windows([&](test_desktop_t& desktop) {
        std::vector<int> heights;
        for (const char* const name : {"Alice", "Alice\n(123456789)\r\nof your bank\n\n\n\n\n\n\n"}) {
            const auto viewer = host.connect();
            local::visitor_t visitor;
            visitor.viewer.name = name;
            visitor.channel_mask = 125;
            visitor.is_asked = true;
            viewer->tell_service_end(visitor);
            desktop.wait_for("Accept");
            heights.push_back(desktop.wait_for_window("Kelvane").height());
            desktop.click("Dismiss");
            desktop.click("Close");
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Close"); }));
        }
        EXPECT_EQ(heights.front(), heights.back());
    });
}

// Else the last of them can't be taken back.
TEST_F(callers_window, shows_all_rights_on_the_screen) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        local::visitor_t visitor;
        visitor.viewer.name = "Alice";
        visitor.channel_mask = 125;
        visitor.is_asked = true;
        visitor.service_rights = ~0U;
        viewer->tell_service_end(visitor);
        desktop.wait_for("Accept");
        desktop.search({"--name", "^Kelvane$", "windowmove", "0", "250"});
        EXPECT_TRUE(eventually([&] { return desktop.wait_for_window("Kelvane").top > 240; }));
        const rect_t more = desktop.wait_for("more...").place;
        for (const auto& shown : desktop.shown()) {
            const bool is_toggle = shown.tooltip.starts_with("Allow") && shown.place.top < more.bottom;
            EXPECT_TRUE(!is_toggle || shown.place.right < more.left) << shown.tooltip;
        }
        desktop.move(more.center());
        desktop.wait_for("Control my device's keyboard and mouse");
        const auto bottom = [&] { return desktop.wait_for("Create VPN tunnels").place.bottom; };
        EXPECT_TRUE(eventually([&] { return bottom() <= test_screen.height; })) << bottom();
    });
}

// Whatever else he names beside it.
TEST_F(callers_window, tells_what_he_wants) {
    use_windows([&](test_desktop_t& desktop) {
        constexpr std::pair<uint32_t, const char*> calls[] = {
            {125, "would like to view your desk."},
            {255, "would like to view your desk."},
            {10, "would like to transfer files."},
            {200, "would like to connect to your device by a VPN."},
            {202, "would like to connect to your device by a VPN.\nwould like to transfer files."}};
        for (const auto& [channels, wish] : calls) {
            const auto viewer = host.connect();
            local::visitor_t visitor;
            visitor.viewer.name = "Alice";
            visitor.channel_mask = channels;
            visitor.is_asked = true;
            viewer->tell_service_end(visitor);
            desktop.wait_for(wish);
            viewer->tell_service_end(local::end_t(tramix_user_close));
            EXPECT_TRUE(eventually([&, text = wish] { return !desktop.shows(text); }));
        }
    });
}

// Who is in can't let in the next one.
TEST_F(callers_window, is_out_of_reach_for_viewers) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = let_in(desktop);
        const auto next = host.connect();
        next->ask();
        const point_t accept = desktop.wait_for("Accept").place.center();
        for (const uint32_t buttons :
             {0u, uint32_t{peer::pointer_t::left_down}, uint32_t{peer::pointer_t::left_up}}) {
            peer::pointer_t click;
            click.x = static_cast<uint16_t>(accept.x);
            click.y = static_cast<uint16_t>(accept.y);
            click.buttons = buttons;
            viewer->send(click);
        }
        EXPECT_TRUE(viewer->wait_for<peer::input_trouble_t>());
        EXPECT_FALSE(acceptance(*next));

        // Nor does he have the user do it, who only wanted to press a button where his own pointer was.
        sleep(1); // the shield is down
        desktop.hold();
        desktop.release();
        sleep(1);
        EXPECT_FALSE(acceptance(*next));
        desktop.move(accept + point_t{3, 3});
        desktop.hold();
        desktop.release();
        EXPECT_TRUE(eventually([&] { return acceptance(*next) != nullptr; }));
    });
}

class callers_at_login_screen : public callers_window_test_t {
protected:
    callers_at_login_screen() : callers_window_test_t(true) {}
};

TEST_F(callers_at_login_screen, are_put_away_by_an_unsteady_hand) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        viewer->ask();
        desktop.wait_for("Accept");
        const rect_t window = desktop.wait_for_window("Kelvane");
        const point_t minus = {window.right - 41, window.top + 15};
        desktop.move(minus);
        desktop.hold();
        desktop.move(minus + point_t{2, 1});
        desktop.release();
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Accept"); }));
    });
}

// Else he would never see where one logs in.
TEST_F(callers_at_login_screen, make_room_for_who_clicks_there) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = host.connect();
        viewer->ask(false);
        viewer->enter();
        ASSERT_TRUE(viewer->wait_for<peer::batch_t>());
        const point_t place = desktop.wait_for("Disconnect").place.center();
        EXPECT_TRUE(eventually([&] {
            for (const uint32_t buttons :
                 {0u, uint32_t{peer::pointer_t::left_down}, uint32_t{peer::pointer_t::left_up}}) {
                peer::pointer_t click;
                click.x = static_cast<uint16_t>(place.x);
                click.y = static_cast<uint16_t>(place.y);
                click.buttons = buttons;
                viewer->send(click);
            }
            return !desktop.shows("Disconnect");
        }));
        EXPECT_FALSE(viewer->last<local::end_t>());
    });
}

} // namespace
} // namespace app
