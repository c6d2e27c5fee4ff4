#include <gtest/gtest.h>

#include <thread>

#include "test_people.h"
#include "test_viewer.h"

// What comes unasked, while people write or see another computer.
namespace app {
namespace {

constexpr uint32_t anna = test_machine_t::anna;

using interruptions = machines_test_t;

// With the keys that answer a question: space, Return, Tab and the first letters of buttons.
std::string letter(int lines) {
    std::string text;
    for (int line = 0; line < lines; ++line)
        text += "a man, a plan: accept, ok, close 1 2 3 " + std::to_string(line) + "\n";
    return text;
}

// Somebody at this computer calls again and again, and gives up each time. He never gets in.
child_process_t start_stranger(const person_t& at, const std::string& address) {
    return at.machine.run([&] {
        become(anna, "anna", at.desktop.display());
        test_frontend_t frontend;
        for (int call = 0; call < 3; ++call) {
            test_view_t view;
            auto session = frontend.call(view, {.address = address, .password = {}});
            EXPECT_TRUE(view.has_heard("state 5")) << view.heard();
            EXPECT_FALSE(view.has_heard("state 8", 500)) << view.heard();
            frontend.end(session);
        }
    });
}

TEST_F(interruptions, decide_nothing_for_who_writes) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.open_window();
    viewer.open_window();
    host.open_paper();
    viewer.own_address();
    const std::string address = host.own_address();
    std::string text;
    const auto write_while_called = [&](const person_t& writer, const person_t& from, const char* to) {
        host.turn_to("paper");
        child_process_t stranger = start_stranger(from, to);
        std::atomic<bool> is_over = false;
        std::thread waiting([&] {
            EXPECT_EQ(stranger.wait(), 0);
            is_over = true;
        });
        while (!is_over) {
            text += letter(3);
            writer.write(letter(3));
        }
        waiting.join();
        EXPECT_TRUE(host.has_text(text)) << host.text();
    };
    write_while_called(host, viewer, "10.0.0.2"); // in another program
    viewer.call(address);
    host.desktop.click("Accept");
    viewer.wait_until_in();
    write_while_called(viewer, host, "10.0.0.1"); // and in the session

    // It ends under his hands. What his window says about that is still there when he reads it.
    std::thread writer([&] { viewer.write(letter(20)); });
    host.turn_to_callers();
    host.desktop.click("Disconnect");
    writer.join();
    viewer.desktop.wait_for("The session was closed by the remote user.");
}

// By whoever doesn't wait for a service that is just starting, as after one that was killed.
bool can_be_called(const person_t& person) {
    return person.machine.output("ss -Hltn | grep :7070") != "";
}

// Of the processes of a session, each may die at any moment.
TEST_F(interruptions, are_told_on_both_sides) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    const std::string address = host.own_address();
    const auto let_in = [&] {
        host.desktop.click("Accept");
        viewer.wait_until_in();
    };
    const auto host_reads_the_end = [&] {
        host.turn_to_callers("Disconnected from 10.0.0.1.");
        host.desktop.click("Close");
        EXPECT_TRUE(eventually([&] { return !host.has("--backend") && can_be_called(host); }));
    };

    viewer.call(address);
    let_in();
    // Another one goes on. It is stopped, or it would be there before anybody could read this.
    host.machine.output("old=$(pgrep -f -- '[-]-backend'); kill -KILL $old; for process in $old; do "
                        "while [ -e /proc/$process ]; do :; done; done; for try in $(seq 3000); do pkill "
                        "-STOP -f -- '[-]-backend' && break; done");
    viewer.desktop.wait_for("Please wait");
    host.send("CONT", "--backend");
    viewer.wait_until_in();
    host.desktop.wait_for("Connected to 10.0.0.1.");
    EXPECT_TRUE(viewer.leads(host));

    viewer.close_window();
    host_reads_the_end();

    viewer.open_window();
    viewer.call(address);
    let_in();
    EXPECT_FALSE(host.is_asked_to_look());
    viewer.send("KILL", "--local-service");
    viewer.desktop.wait_for("The network connection was closed unexpectedly.");
    EXPECT_TRUE(eventually([&] { return host.is_asked_to_look(); }));
    host_reads_the_end();

    viewer.desktop.click("Retry");
    let_in();
    host.send("KILL", "--local-service");
    viewer.desktop.wait_for("The network connection was closed unexpectedly.");
    host_reads_the_end();

    viewer.desktop.click("Retry");
    let_in();
    viewer.desktop.stop_server();
    host_reads_the_end();
}

// A window that was there before the network tells its address all the same, while nobody touches it.
TEST_F(interruptions, of_the_network_end) {
    person_t early, other;
    early.open_window();
    early.desktop.wait_for("Kelvane is not connected to the server.\nPlease check your internet connection.");
    test_machine_t::join(early.machine, "10.0.0.1", other.machine, "10.0.0.2");
    EXPECT_EQ(early.own_address(), "10.0.0.1");
}

// And already while the host's user is asked.
TEST_F(interruptions, end_a_question_or_ask_it_anew) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    viewer.open_window();
    host.open_window();
    const std::string address = host.own_address();
    const auto host_reads_the_end = [&] {
        host.desktop.wait_for("Disconnected from 10.0.0.1.");
        host.desktop.click("Close");
        EXPECT_TRUE(eventually([&] { return !host.has("--backend") && can_be_called(host); }));
    };
    const auto is_asked = [&] { host.desktop.wait_for("Accept"); };

    viewer.call(address);
    is_asked();
    viewer.close_window();
    host_reads_the_end();

    viewer.open_window();
    viewer.call(address);
    for (const person_t* const dying : {&viewer, &host}) {
        is_asked();
        dying->send("KILL", "--local-service");
        viewer.desktop.wait_for("The network connection was closed unexpectedly.");
        host_reads_the_end();
        viewer.desktop.click("Retry");
    }

    is_asked();
    host.send("KILL", "--backend"); // another one asks
    is_asked();
    host.close_window(); // the question has a window of its own
    host.desktop.click("Accept");
    viewer.wait_until_in();

    host.desktop.stop_server();
    viewer.desktop.wait_for("The network connection was closed unexpectedly.");
}

} // namespace
} // namespace app
