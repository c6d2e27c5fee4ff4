/*
 * Types into the main window while a simulated other computer sends questions, notices and ends of
 * sessions, and checks that keys meant for something else neither answer, cancel nor call
 * anything. Typing runs in a thread of its own in most tests, so that windows change in the middle
 * of a text. What the other host has heard is the evidence: a line such as "end" or a second
 * "call" shows that a stray key was taken for a decision. Keys typed after a long pause may count
 * as an answer, so some checks are dropped if test_pauses_t saw one.
 */
#include <random>

#include "base/crypto/secrets.h"
#include "channels/chat.h"
#include "protocol/auth.h"
#include "ui/main/test_main_window.h"
#include "ui/settings/names.h"
#include "ui/test_pauses.h"
#include "ui/toolkit/texts.h"

namespace app {
namespace {

using enum peer::notice_kind_t;
using stray_keys = main_window_test_t;

// With "|| true" the command succeeds even when xdotool finds no active window.
constexpr char active[] = "xdotool getactivewindow getwindowname || true";

// That of the field which stands above a session. Its tab says the same.
point_t address_place(const test_desktop_t& desktop) {
    std::optional<rect_t> lowest;
    EXPECT_TRUE(eventually([&] {
        for (const test_desktop_t::shown_t& shown : desktop.shown()) {
            // Of the places with this text the one with the greatest top wins: with tops of 5 and
            // 40, the one at 40, which is the field below the tab.
            if (shown.text == "10.0.0.2" && (!lowest || shown.place.top > lowest->top))
                lowest = shown.place;
        }
        return lowest.has_value();
    }));
    return lowest->center();
}

// Somebody has called, and writes on without a pause. Nothing that comes and goes meanwhile takes that for an
// answer.
TEST_F(stray_keys, decide_nothing) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        desktop.wait_for("Cancel");
        ASSERT_TRUE(eventually([&] { return host.heard() == "call\n"; }));
        std::atomic<bool> is_asked = false, is_written = false;
        std::string text;
        // Tab, Return, space and Escape are the keys that could move to a button, press it or
        // close a dialog. Each round has them all.
        for (int i = 0; i < 15; ++i)
            text += "so I go on\twriting \n\x1b";
        const test_pauses_t pauses;
        // Until is_asked is set it types only letters and spaces, and then the dangerous text
        // once. is_written tells the loop below when to stop.
        std::thread writer([&] {
            while (!is_asked) // before, Tab leads to the call's own button
                desktop.type("and so on");
            desktop.type(text);
            is_written = true;
        });
        const auto pause = [] { sleep_ms(100); }; // for some more keys
        local::login_question_t code;
        code.kind = local::login_question_t::kind_t::code;
        host.tell(code);
        // It shows no text before he pauses.
        eventually([&] { return !desktop.shows("Cancel") || pauses.were_long(); });
        is_asked = true;
        pause();
        host.tell(accounts);
        pause();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        // Runs at least once, even if the writer is already done, and then repeats the notices
        // until the whole text is typed.
        do {
            for (const auto notice :
                 {cannot_capture, display_restarts, elevation_failed, elevation_denied, wrong_credentials}) {
                host.tell(notice);
                pause();
            }
            host.tell(display_restarts, peer::notice_t::waits_for_user);
            pause();
            host.tell(local::restart_t(peer::restart_step_t::failed));
            pause();
        } while (!is_written);
        writer.join();
        const std::string heard = host.heard();
        // Neither the end of the call nor an answer to a notice may have reached the host, unless
        // a pause was long enough for a key to count.
        EXPECT_TRUE(pauses.were_long() || heard.find("end\n") == std::string::npos) << heard;
        EXPECT_TRUE(pauses.were_long() || heard.find("notice") == std::string::npos) << heard;
    });
}

// He may also have paused, and seen that he has to wait.
TEST_F(stray_keys, end_no_call_that_is_on_its_way) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        desktop.wait_for("Cancel");
        // The space and the Return would press a button that has the focus.
        desktop.type("and \n on");
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        EXPECT_EQ(host.heard().find("end\n"), std::string::npos) << host.heard();

        // The counterpart: keys pressed on purpose must still work, so Tab and space do end the
        // session here.
        host.tell(display_restarts, peer::notice_t::waits_for_user);
        desktop.wait_for("Cancel");
        desktop.press("Tab"); // now he means it
        desktop.press("space");
        EXPECT_TRUE(host.hears("end"));
    });
}

// He knows none, and waits for the other user.
TEST_F(stray_keys, are_no_wrong_password) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        ASSERT_TRUE(host.hears("call"));
        local::login_question_t question;
        question.salts = peer::join_salts({random_blob(16)});
        question.may_remember = true;
        question.flags = peer::login_question_t::user_may_accept;
        host.tell(question);
        desktop.wait_for("Valid password or user confirmation required.");
        // Nothing has been written yet, so this Return must not send an empty password.
        desktop.press("Return");
        desktop.type("secret"); // now he has been told
        desktop.click("Log in automatically from now on");
        desktop.press("Return");
        EXPECT_TRUE(host.hears("password 1"));
        // The whole log is compared: a password sent by the first Return would stand in it as a
        // further line.
        EXPECT_EQ(host.heard(), "call\npassword 1\n");
    });
}

// Whatever becomes of the session meanwhile: each letter is where he was writing. ROUNDS=1000 does it as
// often.
TEST_F(stray_keys, are_none_for_who_writes_in_a_field) {
    features.push_back([](feature_session_t& session) -> std::unique_ptr<session_feature_t> {
        return std::make_unique<chat_t>(session, translations());
    });
    use_windows([&](test_desktop_t& desktop) {
        const char* const rounds = std::getenv("ROUNDS");
        // The round picks the field: 1 and 4 write in the address field, 2 in a setting, 3 in the
        // chat. So the default of four rounds covers all three.
        for (uint32_t round = 1; round <= (rounds ? std::strtoul(rounds, nullptr, 10) : 4u); ++round) {
            SCOPED_TRACE(round);
            // Seeded with the round, so that a round that fails draws the same letters and numbers
            // when it is run again.
            std::minstd_rand random(round);
            const bool writes_chat = round % 3 == 0, writes_setting = round % 3 == 2;
            test_other_host_t& host = call();
            ASSERT_TRUE(eventually([&] { return host.heard() == "call\n"; }));
            if (writes_chat) {
                host.let_in(peer::own_version_record(), {permission_id_t::input});
                wait_for_picture();
                desktop.click("Chat");
                // Typing has to wait until another window is active, or the first letters would go
                // to the session.
                ASSERT_TRUE(eventually([&] {
                    return !desktop.run({"sh", "-c", active}).starts_with("Kelvane");
                }));
            } else if (writes_setting) { // before the session's own page
                test_windows().thread.send(
                    [&] { window().show_page(main_page_kind_t::settings, settings_number::privacy); });
                desktop.click("Custom"); // name
                desktop.press("ctrl+a");
            } else {
                desktop.click(address_place(desktop));
                // Selects the old content, so that the letters replace it and the field shows
                // exactly the text in the end.
                desktop.press("ctrl+a");
            }
            std::string text;
            for (int i = 0; i < 100; ++i)
                text += static_cast<char>('a' + random() % 26);
            std::atomic<bool> is_written = false;
            std::thread writer([&] {
                desktop.type(text);
                is_written = true;
            });
            // For the chat the session was let in above, so the loop must not do it again.
            bool is_in = writes_chat;
            while (!is_written) {
                sleep_ms(static_cast<int>(random() % 100));
                // Each turn lets the caller in with a chance of one in three, if he isn't in yet.
                // Otherwise it ends the session with a chance of one in eight, or else sends a
                // notice.
                if (!is_in && random() % 3 == 0) {
                    host.let_in(peer::own_version_record(), {permission_id_t::input});
                    is_in = true;
                } else if (random() % 8 == 0) {
                    host.tell(local::end_t(result_t(result_closed)));
                    // After the end there is no session left to tell anything, but the writer goes
                    // on, and its remaining letters must still arrive in the field.
                    break;
                } else {
                    host.tell(random() % 2 ? display_restarts : elevation_denied);
                }
            }
            writer.join();
            // The text has to appear in one piece: a single letter that went elsewhere makes this
            // fail.
            EXPECT_TRUE(eventually([&] { return desktop.shows(text); })) << text;
            EXPECT_EQ(host.heard().find("key"), std::string::npos) << host.heard();
        }
    });
}

// When the sides are switched, the first page is back by itself, with the address in its field.
TEST_F(stray_keys, call_nobody) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        std::string text;
        for (int i = 0; i < 15; ++i)
            text += "so I go on writing \n";
        const test_pauses_t pauses;
        std::thread writer([&] { desktop.type(text); });
        // Waits until keys arrive at the other computer, so that the switch comes while the user
        // is writing there.
        EXPECT_TRUE(eventually([&] { return host.heard().find("key") != std::string::npos; }));
        host.tell(local::end_t(tramix_switched_sides));
        writer.join();
        if (pauses.were_long())
            return;
        desktop.wait_for("Remote Device");
        // rfind() gives the last "call", so position 0 means that it is also the only one: a
        // Return in the address field would have added another further on.
        EXPECT_EQ(host.heard().rfind("call\n"), 0u) << host.heard();
    });
}

} // namespace
} // namespace app
