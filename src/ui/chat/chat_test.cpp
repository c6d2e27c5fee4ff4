#include "channels/chat.h"

#include "ui/accept/test_callers_window.h"
#include "ui/main/test_main_window.h"
#include "ui/test_pauses.h"
#include "ui/toolkit/texts.h"

namespace app {
namespace {

std::unique_ptr<session_feature_t> chat(feature_session_t& session) {
    return std::make_unique<chat_t>(session, translations());
}
void say(auto&& end, const char* text) {
    peer::chat_t record;
    record.text = text;
    end(record);
}
// Whether the conversation in front of him ends so.
[[nodiscard]] bool reads(test_desktop_t& desktop, const std::string& end) {
    return eventually([&] {
        return std::ranges::any_of(desktop.shown(),
                                   [&](const auto& shown) { return shown.text.ends_with(end); });
    });
}

class chat_button : public main_window_test_t {
protected:
    chat_button() { features.push_back(chat); }
};

TEST_F(chat_button, opens_and_closes_the_chat) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        const auto tell = [&](const peer::chat_t& record) { host.say(record); };
        const auto is_open = [&] { return desktop.shows("And now?"); };
        const auto has_keyboard = [&] { // for a moment, no window has it
            const std::string window =
                desktop.run({"sh", "-c", "xdotool getactivewindow getwindowname || true"});
            return !window.empty() && !window.starts_with("Kelvane");
        };

        say(tell, "Hello?");
        desktop.click("Chat");
        EXPECT_TRUE(reads(desktop, "Hello?\n"));
        EXPECT_TRUE(eventually(has_keyboard));
        desktop.type("And now?");
        EXPECT_TRUE(eventually(is_open));
        desktop.click("Chat");
        EXPECT_TRUE(eventually([&] { return !is_open(); }));
        sleep_ms(500);
        EXPECT_FALSE(is_open()); // by the same click

        // However long he holds the button
        desktop.click("Chat");
        EXPECT_TRUE(eventually([&] { return is_open() && has_keyboard(); }));
        sleep_ms(200);
        desktop.hold();
        EXPECT_TRUE(eventually([&] { return !is_open(); }));
        sleep_ms(500);
        desktop.release();
        sleep_ms(300);
        EXPECT_FALSE(is_open());

        // In full screen, where it isn't seen, the header comes back.
        fill_screen();
        say(tell, "Look!");
        desktop.wait_for("Chat");
        desktop.move({502, 402});
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Chat"); })); // later

        // What he was writing is still there when nobody can get it any more.
        host.tell(local::end_t(result_t(result_reconnect)));
        desktop.wait_for("Connection Closed");
        desktop.click("Chat");
        EXPECT_TRUE(eventually([&] { return is_open() && has_keyboard(); }));
        desktop.press("Return");
        EXPECT_TRUE(reads(desktop, ")\n")); // the duration
        EXPECT_TRUE(is_open());
    });
}

// Who sends messages chooses their moments. None of them moves what is clicked, or comes under the pointer.
TEST_F(chat_button, asks_before_a_message_that_is_not_sent_goes) {
    use_windows([&](test_desktop_t& desktop) {
        call().let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        desktop.click("Chat");
        desktop.type("And now?");
        desktop.wait_for("And now?");
        desktop.click("Chat");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("And now?"); }));
        const rect_t tab = desktop.wait_for("10.0.0.2").place;
        desktop.click(point_t{tab.left - 34, tab.center().y});
        desktop.wait_for("Unsaved Changes");
        desktop.click("OK");
        desktop.wait_for("Remote Device");
    });
}

TEST_F(chat_button, leaves_the_picture_of_a_full_screen_where_it_is) {
    std::mutex mutex;
    std::vector<point_t> clicks;
    prepare_host = [&](test_other_host_t& host) {
        host.add_handlers({record_handler<peer::pointer_t>([&](const ref_ptr<peer::pointer_t>& record) {
            const std::lock_guard guard(mutex);
            if (record->buttons & peer::pointer_t::left_down)
                clicks.push_back({record->x, record->y});
        })});
    };
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        fill_screen();
        const auto tell = [&](const peer::chat_t& record) { host.say(record); };
        const auto where = [&](point_t at) {
            const auto all = [&] {
                const std::lock_guard guard(mutex);
                return clicks;
            };
            const size_t before = all().size();
            desktop.click(at);
            EXPECT_TRUE(eventually([&] { return all().size() > before; }));
            return all().back();
        };
        const point_t middle = {500, 400}, top = {500, 40};
        const point_t pixel = where(middle);
        for (int i = 0; i < 20; ++i) {
            say(tell, "Look!");
            EXPECT_EQ(where(middle), pixel);
        }
        desktop.wait_for("Chat");
        EXPECT_EQ(where(middle), pixel);
        EXPECT_TRUE(eventually([&] { // once they have been shown for long enough
            desktop.move({501, 401});
            desktop.move(middle);
            return !desktop.shows("Chat");
        }));
        const point_t upper = where(top);
        say(tell, "And there!");
        sleep_ms(300);
        EXPECT_EQ(where(top), upper);
        EXPECT_FALSE(desktop.shows("Chat"));
        desktop.move(middle);
        desktop.wait_for("Chat");
    });
}

TEST_F(chat_button, calls_who_looks_at_another_page) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::settings); });
        desktop.wait_for("Settings/User Interface");
        say([&](const peer::chat_t& record) { host.say(record); }, "Hello?");
        desktop.click("\u25cf 10.0.0.2");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("\u25cf 10.0.0.2"); }));
    });
}

class chat_column : public callers_window_test_t {
protected:
    chat_column() { host.features.push_back(chat); }

    std::unique_ptr<test_visitor_t> let_in(test_desktop_t& desktop) {
        auto viewer = callers_window_test_t::let_in(desktop);
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Disconnect"); })); // it is an icon
        return viewer;
    }
};

// He writes in another program, without a pause. A message makes the window's icon call him, or brings the
// window to the front.
TEST_F(chat_column, calls_who_works_elsewhere) {
    use_windows([&](test_desktop_t& desktop) {
        const std::string path = desktop.path("text");
        const child_process_t paper =
            desktop.start({"xterm", "-T", "paper", "-geometry", "40x8-0-0", "-e", "cat >" + path});
        const rect_t place = desktop.wait_for_window("paper");
        std::string text;
        for (const bool comes_to_top : {false, true}) {
            settings.put(layer_id_t::system, "kl.ui.to_top_on_chat", comes_to_top ? "true" : "false");
            const auto viewer = let_in(desktop);
            desktop.click(place.center());
            say([&](const peer::chat_t& record) { viewer->send(record); }, "Hello?");
            const auto write = [&] {
                desktop.type("so I go on writing \n");
                text += "so I go on writing \n";
            };
            EXPECT_TRUE(eventually([&] {
                write();
                return comes_to_top ? desktop.shows("Disconnect") : is_urgent(desktop);
            }));
            write();
            EXPECT_EQ(desktop.shows("Disconnect"), comes_to_top);
            EXPECT_TRUE(eventually([&] { return read_file(path) == text; })) << read_file(path);

            bring_back(desktop);
            EXPECT_TRUE(reads(desktop, "Hello?\n"));
            desktop.click("Disconnect");
            sleep_ms(700); // openbox falls when a window goes whose frame it still lets blink
            desktop.click("Close");
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Close"); }));
        }
    });
}

TEST_F(chat_column, gets_his_whole_sentence_when_somebody_else_calls) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = let_in(desktop);
        say([&](const peer::chat_t& record) { first->send(record); }, "Hello?");
        bring_back(desktop);
        EXPECT_TRUE(reads(desktop, "Hello?\n"));
        const rect_t send = desktop.wait_for("Send").place;
        desktop.click(point_t{send.left - 50, send.center().y});
        const std::string text(200, 'x');
        const test_pauses_t pauses;
        std::thread writer([&] { desktop.type(text); });
        EXPECT_TRUE(eventually([&] { return desktop.mentions("xxx"); }));
        const auto next = host.connect();
        next->ask();
        writer.join();
        desktop.wait_for("Accept"); // once he pauses
        desktop.click("Alice");
        EXPECT_TRUE(pauses.were_long() || eventually([&] { return desktop.shows(text); }));
    });
}

TEST_F(chat_column, tells_who_of_several_has_written) {
    use_windows([&](test_desktop_t& desktop) {
        const auto first = let_in(desktop);
        const auto next = host.connect();
        next->ask();
        desktop.wait_for("Accept");
        const auto tell = [&](const peer::chat_t& record) { first->send(record); };
        say(tell, "Hello?");
        desktop.click("\u25cf Alice");
        EXPECT_TRUE(reads(desktop, "Hello?\n"));
        EXPECT_TRUE(eventually([&] { return !desktop.shows("\u25cf Alice"); }));
    });
}

TEST_F(chat_column, asks_before_a_message_that_is_not_sent_goes) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = let_in(desktop);
        bring_back(desktop);
        say([&](const peer::chat_t& record) { viewer->send(record); }, "Hello?");
        EXPECT_TRUE(reads(desktop, "Hello?\n"));
        const rect_t send = desktop.wait_for("Send").place;
        desktop.click(point_t{send.left - 50, send.center().y});
        desktop.type("And now?");
        desktop.wait_for("And now?");
        const std::string lost = "If you close this now, what you have entered will be lost.";
        const auto asks = [&] {
            return eventually([&] {
                return std::ranges::any_of(desktop.shown(), [&](const auto& shown) {
                    return shown.text.find(lost) != std::string::npos;
                });
            });
        };
        desktop.press("alt+F4"); // also ends the session, which is the same question
        EXPECT_TRUE(asks());
        desktop.press("Escape");
        const rect_t tab = desktop.wait_for("Alice").place;
        desktop.wait_for("And now?");
        desktop.click(point_t{tab.left - 14, tab.center().y});
        desktop.wait_for("Unsaved Changes");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return is_unused.load(); }));
    });
}

// One calls again, whose last words he hasn't read yet, while he writes to somebody else.
TEST_F(chat_column, gets_no_words_that_are_for_another_caller) {
    use_windows([&](test_desktop_t& desktop) {
        const auto enter = [&](uint32_t id) {
            auto viewer = host.connect();
            viewer->ask(false, id);
            viewer->enter();
            EXPECT_TRUE(viewer->wait_for<peer::batch_t>());
            return viewer;
        };
        constexpr uint32_t id = 123456789;
        auto other = enter(id);
        const auto first = enter(0);
        desktop.wait_for("Disconnect");
        say([&](const peer::chat_t& record) { other->send(record); }, "Hello?");
        desktop.wait_for("\u25cf Alice");
        other = nullptr;
        EXPECT_TRUE(eventually([&] { return host.sessions() == 1; }));
        bring_back(desktop);
        other = enter(id);
        EXPECT_TRUE(eventually([&] { return !desktop.shows("\u25cf Alice"); })); // he is in front
        desktop.type("My number is 1234\n");
        sleep_ms(500);
        for (const test_desktop_t::shown_t& shown : desktop.shown())
            EXPECT_EQ(shown.text.find("1234"), std::string::npos) << shown.text;
    });
}

// He sees the last of it, and can click meanwhile.
TEST_F(chat_column, bears_a_flood) {
    use_windows([&](test_desktop_t& desktop) {
        const auto viewer = let_in(desktop);
        bring_back(desktop);
        const auto tell = [&](const peer::chat_t& record) { viewer->send(record); };
        const std::string long_text(1 << 20, 'w');
        say(tell, long_text.c_str());
        for (int i = 0; i < 20000; ++i)
            say(tell, "Hello?");
        say(tell, "That's all.");
        desktop.click("Allow to take control");
        desktop.wait_for("Custom Permissions");
        EXPECT_TRUE(reads(desktop, "That's all.\n"));

        // Earlier ones come when he looks for them.
        const auto conversation = [&] {
            for (const test_desktop_t::shown_t& shown : desktop.shown()) {
                if (shown.text.ends_with("That's all.\n"))
                    return shown;
            }
            return test_desktop_t::shown_t();
        };
        const size_t length = conversation().text.size();
        desktop.move(conversation().place.center());
        EXPECT_TRUE(eventually([&] {
            desktop.run({"xdotool", "click", "--repeat", "20", "--delay", "1", "4"});
            return conversation().text.size() > 2 * length;
        }));
        desktop.click("Disconnect");
        desktop.wait_for("Close");
    });
}

} // namespace
} // namespace app
