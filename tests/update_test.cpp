#include "test_people.h"

// The program is replaced by a newer one while somebody has its window open.
namespace app {
namespace {

class update : public machines_test_t {
protected:
    // As a package manager does it.
    static void install(const person_t& person, const char* program) {
        const std::string path = "/tmp/kelvane";
        EXPECT_EQ(person.machine.output("cp '" + std::string(program) + "' " + path + ".new && mv " + path +
                                        ".new " + path + " || echo failed"),
                  "");
    }
    // Of the program's socket.
    static std::string version(const person_t& person, const char* folder) {
        return person.machine.output("ls " + std::string(folder) +
                                     " 2>&1 | grep -v -e lock -e ls: | tr -d '\\n'");
    }
    static void wait_for_new_window(const person_t& person) { // whose field is empty
        EXPECT_TRUE(eventually(
            [&] { return person.desktop.shows("Remote Device") && !person.desktop.shows("127.0.0.1:9"); }));
    }
    static void expect_next_call(person_t& person) {
        person.call("127.0.0.1:9");
        person.desktop.wait_for("Retry"); // nobody is there
    }
};

TEST_F(update, of_the_whole_computer_reaches_an_open_window) {
    person_t person;
    install(person, PROGRAM);
    child_process_t service = person.machine.start({.arguments = {"/tmp/kelvane", "--service"}});
    const char* const folder = "/run/kelvane";
    EXPECT_TRUE(eventually([&] { return version(person, folder) != ""; }));
    const std::string old = version(person, folder);
    child_process_t window = person.start({"/tmp/kelvane"});
    expect_next_call(person);

    install(person, NEWER_PROGRAM);
    service.kill();
    const child_process_t newer = person.machine.start({.arguments = {"/tmp/kelvane", "--service"}});
    EXPECT_TRUE(eventually([&] { return version(person, folder) != old; }));
    person.desktop.click("Retry"); // what he reads is still there. It is the new window that calls again
    EXPECT_EQ(window.wait(), 0);
    person.desktop.wait_for("Retry");
    person.desktop.click("Cancel");
    EXPECT_TRUE(eventually([&] { return person.desktop.shows("127.0.0.1:9"); }));
    EXPECT_EQ(person.machine.output("pgrep -f -- '[-]-local-service'"), "");
}

TEST_F(update, of_a_users_own_program_reaches_an_open_window) {
    person_t person;
    install(person, PROGRAM);
    const child_process_t window = person.start({"/tmp/kelvane"});
    expect_next_call(person);
    person.desktop.click("Cancel");
    const char* const folder = "/run/user/1001/kelvane";
    const std::string old = version(person, folder);

    person.open_paper();
    install(person, NEWER_PROGRAM);
    person.machine.output("pkill -KILL -f -- '[-]-local-service'");
    wait_for_new_window(person);
    person.write("so I go on writing\n"); // nobody has asked for that window
    EXPECT_TRUE(person.has_text("so I go on writing\n")) << person.text();
    expect_next_call(person);
    EXPECT_NE(version(person, folder), old);
}

// Most can't hold sockets: there, a file stands for each service.
TEST_F(update, of_a_program_with_settings_on_a_memory_stick_reaches_an_open_window) {
    person_t person;
    install(person, PROGRAM);
    person.machine.output("cp -r ~/.kelvane /tmp/stick", test_machine_t::anna);
    const child_process_t window = person.start({"/tmp/kelvane", "--user-path", "/tmp/stick"});
    expect_next_call(person);
    person.desktop.click("Cancel");

    person.open_paper();
    install(person, NEWER_PROGRAM);
    person.machine.output("echo kelvane-1-socket >/tmp/stick/100.0.0", test_machine_t::anna);
    wait_for_new_window(person);
}

// Who has tried the program, and then installs it, has the first window still open.
TEST_F(update, to_a_service_of_the_computer_reaches_an_open_window) {
    person_t person;
    child_process_t window = person.start({PROGRAM});
    expect_next_call(person);
    person.desktop.click("Cancel");
    EXPECT_TRUE(person.has("--local-service"));
    const child_process_t common = person.machine.start({.arguments = {PROGRAM, "--service"}});
    EXPECT_EQ(window.wait(), 0);
    wait_for_new_window(person);
    EXPECT_TRUE(eventually([&] { return !person.has("--local-service"); })); // it would go on taking calls
}

// What he types next would reach somebody else's computer.
TEST_F(update, to_a_service_of_the_computer_waits_for_the_rest_of_an_address) {
    person_t person;
    const child_process_t window = person.start({PROGRAM});
    person.desktop.wait_for("Remote Device");
    person.turn_to("Kelvane");
    EXPECT_TRUE(eventually([&] { return person.has("--local-service"); }));
    person.desktop.type("127.0.0");
    const child_process_t common = person.machine.start({.arguments = {PROGRAM, "--service"}});
    sleep_ms(15000); // an open window looks for it every ten seconds
    person.desktop.type(".1:9");
    person.desktop.press("Return");
    person.desktop.wait_for("Retry");
    EXPECT_TRUE(person.desktop.shows("127.0.0.1:9"));
}

// Somebody has helped him before that, and he hasn't read yet that she has gone.
TEST_F(update, to_a_service_of_the_computer_ends_the_old_window_of_callers) {
    person_t viewer, host;
    meet(viewer, host);
    viewer.close_window();
    EXPECT_TRUE(eventually([&] { return host.is_asked_to_look(); }));
    const child_process_t common = host.machine.start({.arguments = {PROGRAM, "--service"}});
    EXPECT_TRUE(eventually([&] { return !host.has("--local-service"); }));
}

} // namespace
} // namespace app
