/*
 * Lets a relay push news to a computer and looks at what becomes of it there. The first test runs
 * the whole program: orders written to the relay's pipe open a message window, which must leave
 * the typing alone, appear once and report back what was done with it. The second talks to the
 * service directly while the relay is halted, and checks that a request for messages ends with the
 * connection that made it, whereas an event sent over the same connection still arrives.
 */
#include "relay/packets/notices.h"
#include "relay/test_relay.h"
#include "services/message_records.h"
#include "test_relay.h"
#include "test_window.h"

// What the relay has to say reaches a person who does something else.
namespace app {
namespace {

using relay_messages = machines_test_t;

TEST_F(relay_messages, open_a_window_that_leaves_the_keyboard_alone) {
    const test_machine_t relay;
    person_t person;
    test_machine_t::join(relay, "10.0.0.1", person.machine, "10.0.0.2");
    // Opened for reading and writing, the pipe neither blocks the start nor ends when an echo
    // closes its side.
    const child_process_t server = relay.start(
        {.arguments = {
             "sh",
             "-c",
             "mkfifo /tmp/orders; exec relay_server /tmp/relay 10.0.0.1 <>/tmp/orders >/tmp/settings"}});
    // The empty line at the end tells that the settings are complete; they are copied before the
    // person's first window opens.
    EXPECT_TRUE(eventually([&] { return read_file(relay.file("/tmp/settings")).ends_with("\n\n"); }));
    write_file(person.machine.file("/tmp/settings"), read_file(relay.file("/tmp/settings")));
    person.machine.output("mkdir ~/.kelvane; cp /tmp/settings ~/.kelvane/system.conf", test_machine_t::anna);
    // The channel is written in hexadecimal: 00000064 is 100, the name of the message's file.
    const auto tell_news = [&](const std::string& channel) {
        relay.output("echo to all push 57 00 0000000000000000 " + channel + " >/tmp/orders");
    };
    const auto events = [&] { return read_file(relay.file("/tmp/relay/events")); };

    person.open_window();
    person.desktop.wait_for("Your device can be reached at this address.");
    person.open_paper();
    // A doubled backslash leaves \n as two characters in the file, so the line break belongs to
    // the text; a single one ends the setting.
    write_file(relay.file("/tmp/relay/messages/100"),
               "text=Maintenance\\nTonight at ten, for an hour.\nbackground=#FFF0D0\nreport=7\n"
               "attributes=id=1,title_color=1,text_color=1\n");
    // It would like to hear of everything, too.
    relay.output("echo to all push 65 00 00000000 01 03 00 00000000 0001 0103000100000000 >/tmp/orders");
    tell_news("00000064");
    const rect_t title = person.desktop.wait_for("Maintenance").place;
    person.write("so I go on writing\n");
    EXPECT_TRUE(person.has_text("so I go on writing\n")) << person.text();
    tell_news("00000064");
    // The brackets keep the pattern from matching the command line of the shell that runs pgrep,
    // which would be counted too.
    EXPECT_EQ(person.machine.output("pgrep -c -f -- '[-]-message-system-app'"), "1\n");

    // Reckoned from the title: if that begins at (100, 50), the click goes to (279, 37). It
    // depends on the layout of the message window.
    person.desktop.click(point_t{title.left - 20 + 212 - 13, title.top - 13});
    EXPECT_TRUE(eventually([&] { return !person.has("--message-system-app"); }));
    EXPECT_TRUE(eventually([&] { return events().find("evt_decline") != std::string::npos; })) << events();
    EXPECT_NE(events().find("evt_show"), std::string::npos) << events();
    EXPECT_EQ(events().find("telemetry"), std::string::npos) << events();

    // The next one comes though no window is open, and the last one would still hold.
    write_file(relay.file("/tmp/relay/messages/100"),
               "text=Done\\nAll works again.\nbackground=#FFF0D0\n"
               "attributes=id=2,title_color=1,text_color=1\n");
    person.close_window();
    // The news is told again in each try, so that nothing hangs on a single push coming at the
    // right moment.
    EXPECT_TRUE(eventually([&] {
        tell_news("00000064");
        return person.has("--message-system-app");
    }));
    person.desktop.wait_for("Done");
}

// Else any user could fill the service's memory while the relay can't be reached.
TEST_F(relay_messages, are_not_asked_for_by_windows_that_have_gone) {
    struct computer_t : test_window_t {
        using test_window_t::disconnect;
        using test_window_t::test_window_t;
    };
    log_nowhere();
    const scratch_dir_t folder;
    vorlix::relay_process_t relay(folder / "relay");
    // A stopped process keeps its sockets but answers nothing, so the request is still open when
    // the window leaves.
    kill(relay.pid(), SIGSTOP);
    computer_t computer(relay.settings());
    int windows = 0;
    computer.service.on_service(&windows, [&] { ++windows; });
    EXPECT_TRUE(computer.comes_true([&] { return windows == 1; }));
    computer.service.send(ipc::message_request_t());
    ipc::client_event_t event; // which the relay hears of all the same
    // A mark by which this event is found among the later ones, which carry no such channel.
    event.channel = 7;
    computer.service.send(event);
    computer.disconnect();
    kill(relay.pid(), SIGCONT);

    EXPECT_TRUE(computer.comes_true([&] { // by the next one
        computer.service.send(ipc::client_event_t());
        return !read_file(folder / "relay/events").empty();
    }));
    const uint32_t question = vorlix::account_request_t::packet_info.type;
    EXPECT_EQ(relay.command("heard " + std::to_string(question)), "no");
    EXPECT_NE(read_file(folder / "relay/events").find("\"channel\":7,"), std::string::npos);
    // The handler refers to windows, which is destroyed before computer.
    computer.service.forget(&windows);
}

} // namespace
} // namespace app
