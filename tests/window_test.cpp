/*
 * Drives the program from outside, with keys, clicks and texts read back from a test desktop, and
 * checks what a user would see. The fixture makes a folder of settings for each computer name and
 * starts the program on it, so two names act as two devices that can call each other. Tests change
 * the fixture's fields or set a password first, then start the program, then wait for a text or
 * poll a condition before they go on, because the window reacts in its own time.
 */
#include <gtest/gtest.h>

#include "app/command_line.h"
#include "app/installation.h"
#include "base/system/clocks.h"
#include "base/system/version.h"
#include "base/test_desktop.h"
#include "security/permission_profiles.h"
#include "test_answer.h"

// The main window, as somebody uses it who has never seen it.
namespace app {
namespace {

constexpr char password[] = "open sesame";

// One desktop, and on it the windows of several computers: each has its own settings and service.
class main_window : public testing::Test {
protected:
    void SetUp() override {
        // The skip leaves SetUp at once, so no window manager starts, and gtest does not run the
        // test's body. Root is needed because the fixture gives folders away with chown and takes
        // on another user's IDs.
        if (getuid() != 0)
            GTEST_SKIP() << "needs root";
        desktop.start_window_manager();
    }

    // Can be called again for the same computer: create_directory leaves a folder alone that
    // exists, and the settings are written only the first time. Tests rely on this when they ask
    // for the folders of a program that is already running.
    installation_t installation(const std::string& computer) const {
        const std::string folder = desktop.path(computer.c_str());
        // Has to be asked before the loop, which makes the folder; afterwards no computer would
        // count as new.
        const bool is_new = !std::filesystem::exists(folder);
        // The parent comes first, since create_directory makes only the last part of a path.
        for (const std::string& made : {folder, folder + "/user", folder + "/system"}) {
            std::filesystem::create_directory(made);
            EXPECT_EQ(chown(made.c_str(), ordinary_user_id, ordinary_user_id), 0);
        }
        // A test that clears has_read_news must do so before the first call for a computer,
        // because later calls no longer touch the file. Root writes it, so it is handed over like
        // the folders.
        if (is_new && has_read_news) {
            const std::string settings = folder + "/user/user.conf";
            write_file(settings, "kl.ui.install.new_update=" + std::string(version_text) + "\n");
            EXPECT_EQ(chown(settings.c_str(), ordinary_user_id, ordinary_user_id), 0);
        }
        return installation_t({.user = string_t(folder) + "/user", .system = string_t(folder) + "/system"});
    }
    child_process_t start(const std::string& computer, std::vector<std::string> arguments = {}) {
        arguments.insert(arguments.begin(), PROGRAM);
        for (const string_t& argument : installation(computer).arguments())
            arguments.emplace_back(argument.view());
        // Nor does any of this computer's own programs count, for instance for mail.
        return desktop.start(arguments,
                             {"DBUS_SYSTEM_BUS_ADDRESS=unix:path=/nowhere", "XDG_DATA_DIRS=/nowhere"});
    }
    // Works in a child process, because a process that has given up all three of its user IDs
    // cannot become root again, and the test still needs to be. The chain stops at the first step
    // that fails, and the resulting 1 reaches the test through wait().
    void set_password(const std::string& computer) const {
        child_process_t owner([&] {
            config_store_t store;
            // The group goes first: once the user is no longer root, the process may not change to
            // a foreign group.
            return setresgid(ordinary_user_id, ordinary_user_id, ordinary_user_id) == 0 &&
                           setresuid(ordinary_user_id, ordinary_user_id, ordinary_user_id) == 0 &&
                           installation(computer).load_settings(
                               mode::local_service,
                               {.written = {layer_id_t::system, layer_id_t::service}},
                               store) &&
                           permission_profiles_t(store).set_password(profile_default, password)
                       ? 0
                       : 1;
        });
        EXPECT_EQ(owner.wait(), 0);
    }
    // The address that the only window shows, once it has one.
    std::string shown_address() const {
        std::string address;
        desktop.wait_for("Your device can be reached at this address in your local network.");
        for (const test_desktop_t::shown_t& shown : desktop.shown()) {
            if (shown.text.find('.') < 4)
                address = shown.text;
        }
        return address;
    }
    // Until the window manager has given it the keyboard, keys go elsewhere.
    void wait_for_keys(const child_process_t& program) const {
        EXPECT_TRUE(eventually([&] {
            // The "|| true" hides the failure of xdotool while no window is active, so the poll
            // merely sees a different output and tries again. The newline is the one that xdotool
            // prints after the number.
            return desktop.run({"sh", "-c", "xdotool getactivewindow getwindowpid || true"}) ==
                   std::to_string(program.pid()) + "\n";
        }));
    }
    // The keyboard must already be in the address field. There ctrl+a selects what an earlier call
    // left, so that the new address replaces it instead of being added to it.
    void call(const std::string& address) {
        desktop.press("ctrl+a");
        desktop.type(address);
        desktop.press("Return");
    }

    bool has_read_news = true; // the user, of this version
    test_desktop_t desktop{{1280, 860}};
};

TEST_F(main_window, calls_what_is_typed_at_once_and_says_how_it_ends) {
    // Has to come before start(), which writes the settings; only without the line about this
    // version does the awaited text of the news appear.
    has_read_news = false;
    const child_process_t program = start("own");
    desktop.wait_for("Flexible Session Recording");
    wait_for_keys(program);
    desktop.type("127.0.0.1:9"); // the service is still starting
    desktop.press("Return");
    desktop.wait_for("Client Offline");
    desktop.click("Cancel");
    desktop.wait_for("Remote Device");
    // The address is still there after the cancelled call, so it could be tried again without
    // typing.
    EXPECT_TRUE(desktop.shows("127.0.0.1:9"));

    // Looks like an option of the command line, but typed into the field it has to be treated as
    // an address and turned down.
    call("--version");
    desktop.wait_for("Invalid Destination Address");
    desktop.click("OK");
    desktop.wait_for("Remote Device");
}

TEST_F(main_window, leads_to_the_computer_whose_window_shows_the_address) {
    set_password("host");
    const child_process_t host = start("host");
    // Read before the viewer starts, since with two windows on the desktop it could be the
    // viewer's own address.
    const std::string address = shown_address();
    const child_process_t viewer = start("viewer");
    // The host's window was there first and may still have the keyboard; call() would then type
    // into the wrong window.
    wait_for_keys(viewer);
    call(address);
    desktop.wait_for("Valid password or user confirmation required.");
    answer(desktop, "wrong", [&] { return desktop.shows("Password Rejected"); }); // and the question again
    answer(desktop, password, [&] { return !desktop.shows("Password Rejected"); });
    // No text is awaited as a sign of success. What counts is that the rejection and both stages
    // of connecting are gone at the same moment.
    EXPECT_TRUE(eventually([&] {
        return !desktop.shows("Password Rejected") && !desktop.shows("Connecting...") &&
               !desktop.shows("Connected");
    }));
}

TEST_F(main_window, invites_others_without_a_mail_program) {
    const child_process_t program = start("own");
    const std::string address = shown_address();
    desktop.click("Invite via email...");
    desktop.wait_for("There is no mail program on this device. The invitation text has been copied instead: "
                     "paste it wherever you write to others.");
    // Pasting makes the content of the clipboard visible, so that the test can read it.
    desktop.press("ctrl+v"); // into the field of the other group
    EXPECT_TRUE(eventually([&] { return desktop.mentions("Please connect to this address:" + address); }));
}

// Else the window would get the keyboard, and what is typed for the terminal.
TEST_F(main_window, asks_for_a_password_at_the_terminal_before_it_opens) {
    const std::string said = desktop.path("said");
    std::string command = "kelvane --with-password 127.0.0.1:9";
    for (const string_t& argument : installation("own").arguments())
        command += " " + std::string(argument.view());
    // xterm hands a single string after -e to a shell, which is why the redirection works. The
    // question for the password thus lands in a file that the test can read.
    const child_process_t terminal = desktop.start({"xterm", "-T", "terminal", "-e", command + " 2>" + said},
                                                   {"DBUS_SYSTEM_BUS_ADDRESS=unix:path=/nowhere"});
    EXPECT_TRUE(eventually([&] { return read_file(said).find("Password: ") != std::string::npos; }));
    // A missing window cannot be polled for, as the first look would already succeed. Only a fixed
    // pause gives a window that opens too early the time to be noticed.
    sleep_ms(500); // a window manager takes a moment to show a window
    EXPECT_FALSE(desktop.find_window("Kelvane").has_value());
    // The click gives the terminal the keyboard for the password.
    desktop.click(desktop.wait_for_window("terminal").center());
    desktop.type(password);
    desktop.press("Return");
    desktop.wait_for("Client Offline");
}

TEST_F(main_window, hides_the_password_of_a_link_from_other_users) {
    const child_process_t program = start("own", {"kelvane:127.0.0.1:9:c2VjcmV0"});
    desktop.wait_for("Client Offline");
    // Linux normally lets other users read this file, so the program has to overwrite its own
    // arguments. The eight stars stand in place of the last eight characters of the link.
    const std::string shown = read_file("/proc/" + std::to_string(program.pid()) + "/cmdline");
    EXPECT_NE(shown.find("kelvane:127.0.0.1:9:********"), std::string::npos) << shown;
}

TEST_F(main_window, ends_with_its_session_where_it_is_told_to) {
    child_process_t program = start("own", {"127.0.0.1:9", "--auto-close"});
    desktop.wait_for("Client Offline"); // which is read first
    // Without --auto-close this would lead back to the main window, as in the first test, and
    // wait() would not return.
    desktop.click("Cancel");
    EXPECT_EQ(program.wait(), 0);
}

TEST_F(main_window, says_what_it_does_not_have) {
    for (const char* option : {"--view-mode=-2", "--conn-settings"})
        EXPECT_EQ(start("own", {"127.0.0.1:9", option}).wait(), 1) << option;
}

TEST_F(main_window, opens_once_where_all_settings_lie_in_one_folder) {
    const std::string folder = installation("own").given_folders().user.c_str();
    // Started without start(), which would add the arguments of installation(); here both options
    // have to name the same folder.
    const child_process_t program =
        desktop.start({PROGRAM, "--user-path", folder, "--global-cfg-path", folder},
                      {"DBUS_SYSTEM_BUS_ADDRESS=unix:path=/nowhere"});
    shown_address(); // the service is there
    std::string owner;
    EXPECT_TRUE(eventually([&] { // the search fails where some window goes meanwhile
        owner =
            desktop.run({"sh", "-c", "xdotool search --onlyvisible --name '^Kelvane$' getwindowpid || true"});
        return !owner.empty();
    }));
    EXPECT_EQ(owner, std::to_string(program.pid()) + "\n");
}

// As with every update.
TEST_F(main_window, finds_the_service_again) {
    const child_process_t program = start("own");
    shown_address();
    wait_for_keys(program);
    const string_t folder = installation("own").given_folders().user;
    // With -f the whole command line is compared, so the folder in the pattern limits this to the
    // service of this computer. KILL cannot be caught, so the service ends without any farewell to
    // the window.
    desktop.run({"pkill", "-KILL", "-f", std::string("local-service --user-path ") + folder.c_str()});
    call("127.0.0.1:9");
    desktop.wait_for("Client Offline");
}

// Else only who calls him would learn it.
TEST_F(main_window, says_that_a_desktop_on_wayland_cannot_be_seen) {
    const std::string folder = installation("own").given_folders().user.c_str();
    // The desktop is still X11, where the texts can be read; only the variable tells the program
    // of Wayland.
    const child_process_t program =
        desktop.start({PROGRAM, "--user-path", folder, "--global-cfg-path", folder},
                      {"WAYLAND_DISPLAY=wayland-0", "DBUS_SYSTEM_BUS_ADDRESS=unix:path=/nowhere"});
    desktop.wait_for("Others can't see your screen here: this desktop runs on Wayland, not on X11.");
}

// Somebody waits to be called, and touches nothing.
TEST_F(main_window, finds_a_service_that_did_not_start_at_first) {
    const child_process_t program = start("own");
    const std::string address = shown_address();
    const std::string folder = installation("own").given_folders().user.c_str();
    // Closed before the service is killed, else a new one could start in between.
    ASSERT_EQ(chmod(folder.c_str(), 0500), 0); // which the service needs
    desktop.run({"pkill", "-KILL", "-f", "local-service --user-path " + folder});
    desktop.wait_for("The part of Kelvane that connects devices does not start on this device.\n"
                     "Please restart the device. If that does not help, install Kelvane again.");
    EXPECT_FALSE(desktop.shows(address));
    // From here on the test sends no input, so the address can return only if the program tries
    // again by itself.
    ASSERT_EQ(chmod(folder.c_str(), 0700), 0);
    EXPECT_NE(shown_address(), "");
}

} // namespace
} // namespace app
