#include <gtest/gtest.h>

#include "desktop/test_bus.h"
#include "test_answer.h"
#include "test_relay.h"
#include "ui/settings/test_authenticator.h"
#include "ui/test_x_settings.h"

// Who may change the settings of the whole computer, where it is his screen, but not his computer.
namespace app {
namespace {

using administrator = machines_test_t;

// Everything by which GTK can be told to load a user's own code, on his X server.
void set_hostile_x_settings(const std::string& display) {
    const std::string theme = "/tmp/theme/gtk-2.0";
    std::filesystem::create_directories(theme);
    write_file(theme + "/gtkrc",
               "style \"x\" { engine \"" WINDOW_TEXTS "\" {} } class \"GtkWidget\" style \"x\"\n");
    set_x_settings(display, {{"Gtk/Modules", WINDOW_TEXTS}, {"Net/ThemeName", "../../../tmp/theme"}});
    write_file("/tmp/has_x_settings", "");
    pause();
}

// polkit, as far as it is asked: /tmp/consent has the answer. Then there is /tmp/asked.
void add_polkit(const test_bus_t& bus) {
    constexpr char name[] = "org.freedesktop.PolicyKit1", path[] = "/org/freedesktop/PolicyKit1/Authority",
                   interface[] = "org.freedesktop.PolicyKit1.Authority";
    static const test_service_t polkit(bus, name, path, {name, path, interface});
    polkit.add_method(path, interface, "EnumerateActions", "s", "a(ssssssuuua{ss})", "ret = []");
    polkit.add_method(path,
                      interface,
                      "CheckAuthorization",
                      "(sa{sv})sa{ss}us",
                      "(bba{ss})",
                      "ret = (open('/tmp/consent').read() == 'yes', False, {}); open('/tmp/asked', 'w')");
}

TEST_F(administrator, has_a_window_that_runs_nobody_elses_code) {
    person_t anna;
    const child_process_t login_manager = anna.machine.run([&] {
        run_login_manager(anna.desktop.display(), test_machine_t::anna, "user", "@a(ssss) []", add_polkit);
    });
    const child_process_t x_settings =
        anna.machine.run([&] { set_hostile_x_settings(anna.desktop.display()); });
    std::vector<std::string> environment = anna.environment();
    environment.insert(environment.end(),
                       {"XDG_SEAT=seat0", "XDG_SESSION_ID=1", "GTK_MODULES=" WINDOW_TEXTS});
    const child_process_t session = anna.machine.start(
        {.arguments = {"sleep", "1000"}, .environment = environment, .user_id = test_machine_t::anna});
    std::string bus;
    ASSERT_TRUE(eventually([&] { return (bus = read_file(anna.machine.file("/tmp/bus"))) != ""; }));
    ASSERT_TRUE(
        eventually([&] { return std::filesystem::exists(anna.machine.file("/tmp/has_x_settings")); }));
    const child_process_t service = anna.machine.start(
        {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus}});
    ASSERT_TRUE(eventually([&] { return anna.machine.output("kelvane --get-id") == "0"; }));

    const child_process_t window = anna.start({PROGRAM, "--settings:security"});
    const auto unlock = [&] { anna.desktop.click("Unlock Security Settings ..."); };
    unlock(); // nothing could ask her for a password
    anna.desktop.click("OK");

    anna.machine.output("cp $(readlink -f $(command -v sleep)) /tmp/lxpolkit");
    const child_process_t agent =
        anna.machine.start({.arguments = {"/tmp/lxpolkit", "1000"}, .user_id = test_machine_t::anna});
    ASSERT_TRUE(eventually([&] { return anna.machine.output("pgrep -x lxpolkit") != ""; }));
    write_file(anna.machine.file("/tmp/consent"), "no");
    unlock();
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(anna.machine.file("/tmp/asked")); }));
    sleep_ms(1000);
    EXPECT_FALSE(anna.has("--admin-settings"));

    write_file(anna.machine.file("/tmp/consent"), "yes");
    unlock();
    const auto find = [&] { // in a shell: its number, if there is exactly one
        return anna.machine.output("echo -n $(pgrep -u 0 -f -- '[-]-admin-settings:security')");
    };
    std::string process;
    ASSERT_TRUE(eventually([&] {
        process = find();
        return process != "" && anna.machine.output("DISPLAY=" + anna.desktop.display() +
                                                    " xdotool search --onlyvisible --pid " + process) != "";
    }));
    if (const char* const folder = std::getenv("SHEET"))
        anna.desktop.save_screenshot(std::string(folder) + "/administrator.png");
    EXPECT_EQ(anna.machine.output("grep window_texts /proc/" + process + "/maps"), "");
    EXPECT_EQ(anna.machine.output("tr '\\0' '\\n' </proc/" + process + "/environ | grep GTK_"), "");

    unlock(); // it comes to the front, and stays the only one
    sleep_ms(500);
    EXPECT_EQ(find(), process);
}

// Without polkit, and without a bus on which it could be.
TEST_F(administrator, types_a_command_where_nothing_asks_him) {
    person_t anna;
    const child_process_t service = anna.machine.start(
        {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=unix:path=/nowhere"}});
    ASSERT_TRUE(eventually([&] { return anna.machine.output("kelvane --get-id") == "0"; }));
    anna.machine.output("mkdir '/tmp/my programs' && cp '" PROGRAM "' '/tmp/my programs'");
    const child_process_t window = anna.start({"/tmp/my programs/kelvane", "--settings:security"});
    anna.desktop.click("Unlock Security Settings ...");
    anna.desktop.wait_for("sudo '/tmp/my programs/kelvane' --admin-settings:security");
}

using owner = machines_test_t;

TEST_F(owner, lets_others_in_by_a_password_from_the_moment_when_it_is_set) {
    person_t viewer, host;
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const child_process_t settings = host.start({PROGRAM, "--settings:security:set-password"});
    host.desktop.wait_for("Confirm Password:");
    host.desktop.type("Tr0ub4dor&3");
    host.desktop.press("Tab");
    host.desktop.type("Tr0ub4dor&3");
    host.desktop.wait_for("This password is safe.");
    host.desktop.press("Return");
    host.desktop.wait_for("Enable unattended access");
    host.desktop.click("Control my device's keyboard and mouse");

    viewer.open_window();
    viewer.call("10.0.0.2");
    viewer.desktop.wait_for("Valid password or user confirmation required.");
    answer(viewer.desktop, "Tr0ub4dor&3", [&] {
        return !viewer.desktop.shows("Valid password or user confirmation required.");
    });
    viewer.wait_until_in();
    const point_t before = pointer_state(host.desktop).place;
    viewer.desktop.move({400, 400});
    viewer.desktop.move({500, 450});
    sleep_ms(500);
    EXPECT_EQ(pointer_state(host.desktop).place, before); // which that profile doesn't allow
}

// His computer's clock is ten minutes slow, and his phone's is right. The relay knows better, too.
TEST_F(owner, lets_others_in_by_a_code_though_his_clock_is_wrong) {
    constexpr int64_t lead_s = 600;
    relayed_pair_t pair;
    write_file(pair.relay.file("/tmp/relay/clock"), std::to_string(lead_s) + "\n");
    test_desktop_t &there = pair.host.desktop, &here = pair.viewer.desktop;
    pair.host.open_window();
    const std::string id = pair.host.own_address();
    const child_process_t settings = pair.host.start({PROGRAM, "--settings:security:set-password"});
    there.wait_for("Confirm Password:");
    there.type("Tr0ub4dor&3");
    there.press("Tab");
    there.type("Tr0ub4dor&3");
    there.wait_for("This password is safe.");
    there.press("Return");
    there.click("Enable two-factor authentication");
    there.wait_for("Verification code");
    const authenticator_t phone(there);
    answer(there, phone.code(lead_s), [&] { return !there.shows("Verification code"); });

    pair.viewer.open_window();
    pair.viewer.call(id);
    here.wait_for("Valid password or user confirmation required.");
    answer(here, "Tr0ub4dor&3", [&] { return here.shows("Enter verification code"); });
    // Each is good once, and this is the next one.
    answer(here, phone.code(lead_s + 30), [&] { return !here.shows("Enter verification code"); });
    pair.viewer.wait_until_in();
}

} // namespace
} // namespace app
