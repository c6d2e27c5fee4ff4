#include <gtest/gtest.h>

#include <filesystem>

#include "desktop/test_bus.h"
#include "security/two_factor.h"
#include "test_pair.h"

// Two computers, each with its network, its X server and its service. One sees the other, without windows.
namespace app {
namespace {

using viewing = machines_test_t;

// In the terminal, as soon as he may.
void type(test_frontend_t& frontend, session_t& session, const std::string& text) {
    EXPECT_TRUE(eventually([&] { return session.permission_state(permission_id_t::input).is_enabled(); }));
    // Beside the window that tells who is here: that one takes no keys from viewers.
    frontend.on_ui([&] { session.input().send_pointer({.place = {40, 50}}); });
    for (const view_key_event_t& event : key_events(text))
        frontend.on_ui([&] { session.input().send_key(event); });
}

TEST_F(viewing, shows_the_other_screen_and_types_there) {
    pair_t pair;
    const auto terminal = pair.start_terminal();
    const std::string text = "Hello, World! (it is 5 > 4)\n";
    const auto look = [&](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 8")) << view.heard();
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        frontend.on_ui([&] {
            session->settings().quality_adaptive.set(false);
            session->settings().quality_lossless.set(true);
        });
        type(frontend, *session, text);
        for (uint64_t shown = 0; !pair_t::is_done(); shown = view.wait_for_picture(shown, 100)) {
            write_file("/tmp/new", pixels_of(view.picture()));
            EXPECT_EQ(rename("/tmp/new", "/tmp/seen"), 0);
        }
        frontend.end(session);
    };
    pair.view(look, [&] {
        EXPECT_TRUE(eventually([&] { return pair.typed() == text; })) << pair.typed();
        EXPECT_TRUE(
            eventually([&] { return read_file(pair.viewer.machine.file("/tmp/seen")) == pair.screen(); }));
    });
}

TEST_F(viewing, loses_no_key_on_a_bad_line) {
    pair_t pair;
    const auto terminal = pair.start_terminal();
    std::string text;
    for (int line = 0; line < 20; ++line)
        text += "The quick brown Fox jumps over " + std::to_string(line * 7919) + " lazy dogs!\n";
    const auto write = [&](test_frontend_t& frontend) {
        const slow_line_t line(7071, "10.0.0.2", {.delay_ms = 50, .jitter_ms = 40, .loss = 0.02});
        test_view_t view;
        auto session = frontend.call(view, {.address = "127.0.0.1:7071", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        type(frontend, *session, text);
        EXPECT_TRUE(eventually([] { return pair_t::is_done(); }));
        frontend.end(session);
    };
    pair.view(write, [&] { EXPECT_TRUE(eventually([&] { return pair.typed().size() >= text.size(); })); });
    EXPECT_EQ(pair.typed(), text);
}

// Those of the program itself, which shows the other screen in the window that it opens there.
TEST_F(viewing, is_seen_after_switching_sides) {
    pair_t pair;
    pair.viewer.machine.output("DISPLAY=:5 xsetroot -solid '#2468ac'", anna);
    const auto look = [&](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        frontend.on_ui([&] { session->switch_sides(); });
        EXPECT_TRUE(view.has_heard("close")) << view.heard();
        frontend.end(session);
    };
    pair.view(look);
    EXPECT_TRUE(eventually([&] { // the picture needn't be exact
        const std::string screen = pair.screen();
        for (size_t i = 0; i + 2 < screen.size(); i += 3) {
            const auto is_near = [&](size_t part, int value) {
                return std::abs(static_cast<uint8_t>(screen[i + part]) - value) < 12;
            };
            if (is_near(0, 0x24) && is_near(1, 0x68) && is_near(2, 0xac))
                return true;
        }
        return false;
    }));
}

// He hangs up before the window has opened there.
TEST_F(viewing, leaves_no_window_when_he_goes_while_sides_are_switched) {
    pair_t pair;
    const auto look = [](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        frontend.on_ui([&] { session->switch_sides(); });
        EXPECT_TRUE(eventually([] { return pair_t::is_done(); }));
        frontend.end(session);
    };
    // Who holds it up comes before others: on a busy machine, it would have opened by then.
    child_process_t holder =
        pair.host.machine.start({.arguments = {"nice",
                                               "--adjustment=-20",
                                               "timeout",
                                               "180",
                                               "sh",
                                               "-c",
                                               "until pkill -STOP -f -- '[-]-accept'; do sleep 0.01; done"}});
    pair.view(look, [&] { EXPECT_EQ(holder.wait(), 0); });
    EXPECT_TRUE(eventually([&] { // the service there has heard that he has gone, and told it to end
        return pair.host.machine.output("grep ShdPnd /proc/$(pgrep -o -f -- '[-]-accept')/status")
                   .find('4') != std::string::npos;
    }));
    pair.host.machine.output("pkill -CONT -f -- '[-]-accept'");
    EXPECT_TRUE(eventually([&] { return pair.host.machine.output("pgrep -f -- '[-]-accept'") == ""; }));
}

TEST_F(viewing, asks_for_the_code_where_there_is_a_key) {
    pair_t pair;
    const blob_t key = two_factor_key_generate();
    pair.host.service.reset();
    pair.host.machine
        .run([&] {
            become(anna, "anna", display);
            const installation_t installation;
            config_store_t store;
            ASSERT_TRUE(installation.load_settings(
                mode::local_service, {.written = {layer_id_t::system, layer_id_t::service}}, store));
            EXPECT_TRUE(two_factor_key_store(store, key));
        })
        .wait();
    pair.host.start_service();
    pair.view([&](test_frontend_t& frontend) {
        for (const bool is_right : {true, false}) { // a wrong one keeps him out for a while
            test_view_t view;
            auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
            EXPECT_TRUE(view.has_heard("code")) << view.heard();
            const string_t code = is_right ? totp_codes(key, wall_clock_us()).at(1) : "12345";
            frontend.on_ui([&] { session->submit_two_factor_code(code); });
            EXPECT_TRUE(view.has_heard(is_right ? "state 4" : "state 6 tramix_two_factor_auth_failed"))
                << view.heard();
            frontend.end(session);
        }
    });
}

TEST_F(viewing, goes_on_when_the_other_display_is_back) {
    pair_t pair;
    pair.view(
        [&](test_frontend_t& frontend) {
            test_view_t view;
            auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
            EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
            write_file("/tmp/runs", "");
            EXPECT_TRUE(view.has_heard("notice kl.dlg.closed.backend_fault.title")) << view.heard();
            EXPECT_TRUE(view.has_heard("cleared")) << view.heard();
            EXPECT_TRUE(view.has_heard("state 8")) << view.heard();
            EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
            for (uint64_t shown = 0; !pair_t::is_done(); shown = view.wait_for_picture(shown, 100)) {
                write_file("/tmp/new", pixels_of(view.picture()));
                EXPECT_EQ(rename("/tmp/new", "/tmp/seen"), 0);
            }
            frontend.end(session);
        },
        [&] {
            EXPECT_TRUE(
                eventually([&] { return access(pair.viewer.machine.file("/tmp/runs").c_str(), F_OK) == 0; }));
            pair.host.machine.output("kill -KILL $(pgrep -f -- '[-]-backend')");
            EXPECT_TRUE(
                eventually([&] { return access(pair.viewer.machine.file("/tmp/seen").c_str(), F_OK) == 0; }));
        });
}

// A cable that is pulled out and put in again ends nothing, but he hears why the picture stands still.
TEST_F(viewing, goes_on_when_the_line_does) {
    pair_t pair;
    const auto set_cable = [&](const char* state) {
        pair.host.machine.output("ip link set $(ip link | grep -o 'cable[0-9]*' | head -1) " +
                                 std::string(state));
    };
    const auto look = [&](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        write_file("/tmp/sees", "");
        EXPECT_TRUE(eventually([&] { // he looks whether it still works
            frontend.on_ui([&] { session->screen().request_refresh(); });
            return view.has_heard("notice kl.dlg.closed.backend_fault.title", 100);
        })) << view.heard();
        write_file("/tmp/waits", "");
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        frontend.end(session);
    };
    pair.view(look, [&] {
        for (const auto& [sign, state] : {std::pair("/tmp/sees", "down"), std::pair("/tmp/waits", "up")}) {
            const std::string file = pair.viewer.machine.file(sign);
            EXPECT_TRUE(eventually([&] { return access(file.c_str(), F_OK) == 0; })) << sign;
            set_cable(state);
        }
    });
}

// Whoever closes a window never waits, and the service may take long to answer.
TEST_F(viewing, is_closed_at_once_while_the_service_is_awaited) {
    pair_t pair;
    pair.view([&](test_frontend_t& frontend) {
        ASSERT_TRUE(eventually([&] { return frontend.has_service.load(); }));
        ASSERT_EQ(system("pkill -STOP -f -- '[-]-local-service'"), 0);
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 1"));
        sleep_ms(200);
        const stopwatch_t watch;
        frontend.end(session);
        EXPECT_LT(watch.elapsed(), 4'000'000u); // the service is awaited for at least 5 seconds
        ASSERT_EQ(system("pkill -CONT -f -- '[-]-local-service'"), 0);
    });
}

// Has a desktop with two monitors, and a window on each. The right one becomes active when somebody looks.
void run_two_monitors() {
    test_desktop_t desktop({800, 600}, test_desktop_t::server_t::monitors);
    desktop.connect_monitor("DUMMY1", {"800x600"});
    desktop.set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0");
    desktop.start_window_manager();
    const child_process_t right = desktop.start({"xterm", "-T", "right", "-geometry", "40x10+900+50"});
    desktop.wait_for_window("right");
    const child_process_t left = desktop.start({"xterm", "-T", "left", "-geometry", "40x10+400+50"});
    desktop.wait_for_window("left");
    write_file("/tmp/display", desktop.display());
    EXPECT_TRUE(eventually([] { return access("/tmp/is_seen", F_OK) == 0; }));
    desktop.turn_to("right");
    pause();
}

TEST_F(viewing, follows_the_active_window_to_another_monitor) {
    pair_t pair;
    pair.host.service.reset();
    const child_process_t desktop = pair.host.machine.run(run_two_monitors);
    std::string name;
    ASSERT_TRUE(eventually([&] { return (name = read_file(pair.host.machine.file("/tmp/display"))) != ""; }));
    pair.host.variables = {"DISPLAY=" + name};
    pair.host.start_service();
    const auto look = [&](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("monitors 2")) << view.heard();
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        frontend.on_ui([&] { session->settings().follow_remote_focus.set(1); });
        write_file("/tmp/sees", "");
        EXPECT_TRUE(view.has_heard("monitor 1")) << view.heard();
        frontend.on_ui([&] { session->screen().select_monitor(1); });
        EXPECT_TRUE(eventually([&] { return view.picture(1); }));
        frontend.end(session);
    };
    pair.view(look, [&] {
        const std::string sign = pair.viewer.machine.file("/tmp/sees");
        EXPECT_TRUE(eventually([&] { return access(sign.c_str(), F_OK) == 0; }));
        pair.host.machine.output("touch /tmp/is_seen");
    });
}

// However and whenever sessions end, on either side.
TEST_F(viewing, leaves_nothing_behind) {
    constexpr int sessions = 15;
    pair_t pair;
    const auto live = [&](test_frontend_t& frontend) {
        const auto count = [](const char* folder) {
            const std::filesystem::directory_iterator all(folder);
            return std::distance(begin(all), end(all));
        };
        std::minstd_rand random(1);
        std::ptrdiff_t threads = 0, files = 0;
        for (int i = 0; i < sessions; ++i) {
            test_view_t view;
            auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
            EXPECT_TRUE(i > 0 || view.has_heard("state 4")) << view.heard(); // the first makes what stays
            if (i == 0)
                write_file("/tmp/begins", "");
            sleep_ms(random() % 500);
            if (random() % 2)
                frontend.on_ui([&] { session->end(); });
            frontend.end(session);
            if (i == 0) {
                threads = count("/proc/self/task");
                files = count("/proc/self/fd");
            }
        }
        EXPECT_TRUE(eventually([&] { return count("/proc/self/task") <= threads; }));
        EXPECT_TRUE(eventually([&] { return count("/proc/self/fd") <= files; }));
    };
    // Each backend is asked to end after a while: by its number, on that machine.
    pair.view(live, [&] {
        const std::string sign = pair.viewer.machine.file("/tmp/begins");
        EXPECT_TRUE(eventually([&] { return access(sign.c_str(), F_OK) == 0; }));
        std::minstd_rand random(2);
        for (int i = 0; i < sessions / 2; ++i) {
            sleep_ms(random() % 1000);
            pair.host.machine.output("kill $(pgrep -f -- '[-]-backend') 2>/dev/null");
        }
    });
    // The last one lives on for its window, which tells who was there.
    pair.host.machine.output("kill $(pgrep -f -- '[-]-backend') 2>/dev/null");
    EXPECT_TRUE(eventually([&] { return pair.host.machine.output("pgrep -f -- '[-]-backend'") == ""; }));
}

TEST_F(viewing, comes_back_by_itself_after_a_restart) {
    pair_t pair;
    pair.host.service.reset();
    const child_process_t login_manager = pair.host.machine.run([] { run_login_manager(display); });
    std::string address;
    ASSERT_TRUE(eventually([&] { return (address = read_file(pair.host.machine.file("/tmp/bus"))) != ""; }));
    pair.host.variables = {"DBUS_SYSTEM_BUS_ADDRESS=" + address};
    pair.host.start_service();

    const auto look = [&](test_frontend_t& frontend) {
        test_view_t view;
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        frontend.on_ui([&] { session->find<remote_restart_t>()->restart(false); });
        ASSERT_TRUE(view.has_heard("state 7")) << view.heard();
        write_file("/tmp/restarts", "");
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        EXPECT_EQ(view.heard().find("password"), std::string::npos) << view.heard();
        frontend.end(session);
    };
    pair.view(look, [&] {
        const std::string sign = pair.viewer.machine.file("/tmp/restarts");
        ASSERT_TRUE(eventually([&] { return access(sign.c_str(), F_OK) == 0; }));
        pair.host.service.reset();
        pair.host.start_service();
    });
    EXPECT_TRUE(eventually([&] { return pair.host.machine.output("pgrep -fc -- '[-]-backend'") == "1\n"; }))
        << pair.host.machine.output("pgrep -fa -- '[-]-backend'")
        << "\nthat of the old service has gone, with its window";
}

// By a rule that the viewer has kept for this address.
TEST_F(viewing, lets_programs_reach_the_other_computer) {
    pair_t pair("kl.security.permission_profiles._default.permissions.tcp_tunnel=1\\n");
    const child_process_t server = pair.host.start(
        {"perl",
         "-MIO::Socket::INET",
         "-e",
         "$l = IO::Socket::INET->new(LocalAddr => '127.0.0.1', LocalPort => 8000, Listen => 5);"
         "while ($c = $l->accept) { print $c 'hello ' . <$c>; close $c }"});
    const auto connect = [](test_frontend_t& frontend) {
        test_view_t view;
        frontend.runner().surroundings().settings.write(
            layer_id_t::user, "kl.session.tcp_tunneling.fwd.local.10.0.0.2", "8001@localhost:8000,");
        auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
        EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
        while (!pair_t::is_done())
            sleep_ms(20);
        frontend.end(session);
    };
    const std::string ask = "bash -c 'exec 3<>/dev/tcp/127.0.0.1/8001 && echo Anna >&3 && cat <&3' 2>&1";
    pair.view(connect, [&] {
        EXPECT_TRUE(eventually([&] { return pair.viewer.machine.output(ask) == "hello Anna\n"; }))
            << pair.viewer.machine.output(ask);
    });
    EXPECT_TRUE(eventually([&] { return pair.viewer.machine.output("ss -Hltn | grep :8001").empty(); }));
}

} // namespace
} // namespace app
