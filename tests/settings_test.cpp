/*
 * Works the settings pages on virtual desktops and checks where a change shows: in another window,
 * at the other computer, in a menu, or in a file. In three of the tests, a table of rows goes to
 * expect_all(), which opens a page, clicks the controls and asks the row whether it counts.
 * Nothing is put back between rows, so later ones build on switches, dialogs and sessions that
 * earlier ones left, and a row can't be moved or dropped on its own. The remaining test has a
 * process call again and again and write down its rights, which are compared with a set that
 * follows the clicks.
 */
#include <iterator>
#include <set>
#include <span>

#include "base/names.h"
#include "net/test_sockets.h"
#include "net/test_switch.h"
#include "security/rights.h"
#include "test_answer.h"
#include "test_pair.h"
#include "test_people.h"

// What somebody changes in the settings holds from then on, wherever it counts, though all runs already.
namespace app {
namespace {

// Somebody who has his settings on the left, and another window on the right.
struct settled_person_t : person_t {
    explicit settled_person_t(const std::string& settings)
        : person_t(test_desktop_t::server_t::plain, {2100, 1850}) {
        write_file(machine.file("/tmp/settings"), settings);
        // Copied as anna, so that ~ is her home and the file there is hers.
        machine.output("cp /tmp/settings ~/.kelvane/system.conf", anna);
        // The wait keeps the constructor from returning before this step has ended, so begin()
        // can't open a window earlier.
        machine
            .run([] {
                become(anna, "anna", ":0");
                set_password(password);
            })
            .wait();
    }
    // open() makes each window 1000 wide, so these two cover 1050 to 2050 and 0 to 1000 of a
    // desktop that is 2100 wide. As neither hides the other, both can be read and clicked without
    // being brought to the front.
    void begin() {
        open(1050);
        open(0, {"--settings:ui"});
    }
    // The new window is told by its id, the one that placed_ doesn't have, since the titles are
    // all the same. So windows must be opened one after the other: were two new at once, the one
    // listed last would be taken and the other left where it is.
    void open(int left, std::vector<std::string> arguments = {}) {
        arguments.insert(arguments.begin(), PROGRAM);
        windows_.push_back(start(std::move(arguments)));
        std::string window;
        EXPECT_TRUE(eventually([&] {
            std::istringstream all(windows());
            for (std::string line; std::getline(all, line);) {
                if (!placed_.contains(line))
                    window = line;
            }
            return !window.empty();
        }));
        // Without this, the second open() in begin() could take the first window for its own and
        // move that one to the left.
        placed_.insert(window);
        desktop.run({"xdotool", "windowmove", window, std::to_string(left), "0"});
        desktop.run({"xdotool", "windowsize", window, "1000", "1780"});
    }
    void call(const std::string& address = "10.0.0.2") {
        const auto hint = desktop.wait_for("Please enter the address of the remote device.").place;
        // The field is found from the hint above it: 20 to the right of the hint's left edge and
        // 20 below its bottom. Ctrl+A then lets the new address replace that of an earlier call,
        // as call_until() calls repeatedly.
        desktop.click(point_t{hint.left + 20, hint.bottom + 20});
        desktop.press("ctrl+a");
        desktop.type(address);
        desktop.press("Return");
    }
    void log_in() {
        call();
        desktop.wait_for("Authorization");
        // The condition tells answer() when it is done: once the dialog's title is gone. The menu
        // "Permissions" belongs to the session's window, so waiting for it means that the session
        // is there when this returns.
        answer(desktop, password, [&] { return !says("Authorization"); });
        desktop.wait_for("Permissions");
    }
    // A control of the page that is shown; "Title > Control" is the first such one below that title.
    void use(const std::string& control) {
        // With "Chat Log > Custom path", end is 8: the title is the first 8 characters, and the
        // control starts at 8 + 3 = 11, behind the separator.
        const size_t end = control.find(" > ");
        if (end == control.npos)
            return desktop.click(control);
        const int32_t top = desktop.wait_for(control.substr(0, end)).place.bottom;
        std::optional<point_t> found;
        // A page can have the same label in several sections, such as "Custom" on "Privacy". Only
        // texts that start at or below the title's bottom edge count, and of these the first in
        // the order of shown() is kept.
        EXPECT_TRUE(eventually([&] {
            for (const auto& shown : desktop.shown()) {
                if (shown.text == control.substr(end + 3) && shown.place.top >= top && !found)
                    found = shown.place.center();
            }
            return found.has_value();
        })) << control;
        // A control that wasn't found has failed the expectation above already; the default point
        // keeps an empty optional from being read.
        desktop.click(found.value_or(point_t{}));
    }
    void choose_path(const std::string& path) {
        desktop.wait_for("Places");
        EXPECT_TRUE(eventually([&] { // it takes nothing at first; this key brings the field for it
            desktop.click("File System");
            desktop.press("slash");
            sleep_ms(500);
            return says("Location:");
        }));
        // The field may hold something by now, such as the slash that brought it, and the path
        // must replace that.
        desktop.press("ctrl+a");
        desktop.type(path);
        desktop.press("Return");
    }
    void choose_folder(const std::string& folder) {
        machine.output("mkdir " + folder, anna);
        choose_path(folder);
        // The folder's full path on the screen shows that the choice has arrived, so the caller
        // can go on to use it.
        EXPECT_TRUE(eventually([&] { return says(folder); }));
    }
    // The whole text must be equal, which has() relies on: "✓ Speed" and "Speed" are different
    // items, so a tick can be asked for or ruled out.
    bool says(const std::string& text) const { // not by a tooltip
        return std::ranges::any_of(desktop.shown(), [&](const auto& shown) { return shown.text == text; });
    }
    // Opens the menu anew each time.
    bool has(const char* menu, const std::vector<std::string>& items) {
        // An item with "!" in front must be missing, any other must be there. {"Synchronize
        // clipboard", "!✓ Synchronize clipboard"} thus asks for the item without its tick. All
        // must hold in the same opening of the menu, else it is opened again, until the time is
        // up.
        return eventually([&] {
            desktop.click(menu);
            sleep_ms(500);
            const bool is_right = std::ranges::all_of(items, [&](const std::string& item) {
                return item[0] == '!' ? !says(item.substr(1)) : says(item);
            });
            // Also after the last try, or the open menu would take the next click.
            desktop.press("Escape");
            return is_right;
        });
    }

private:
    // One id a line, which open() splits. The anchors in the pattern leave out windows whose title
    // merely contains the name.
    std::string windows() const { // none, too, where some window goes in the middle of the search
        return machine.output("DISPLAY=" + desktop.display() +
                              " xdotool search --onlyvisible --name '^Kelvane$' 2>/dev/null");
    }
    std::vector<child_process_t> windows_;
    std::set<std::string> placed_;
};

// A row of the tables below: who clicks these controls of a page, and what happens elsewhere. Others are
// clicked in tests of their own: sound_between_computers, viewer_settings.
struct change_t {
    settled_person_t& who;
    const char* page;
    // Given to use() in this order, so "Title > Control" works here, too. There must be at least
    // one, as expect_all() names the row by the first.
    std::vector<std::string> controls;
    std::function<bool()> counts = {}; // without it, the next one shows it, too
};

void expect_all(settled_person_t& viewer, settled_person_t& host, std::span<const change_t> changes) {
    for (const change_t& change : changes) {
        SCOPED_TRACE(change.controls[0]);
        change.who.desktop.click(change.page);
        for (const std::string& control : change.controls)
            change.who.use(control);
        // Asked once and kept, because many of these functions also act: they type, call or open
        // windows, and a second run would do so again.
        const bool counts = !change.counts || change.counts();
        EXPECT_TRUE(counts);
        // With SHEET naming a folder, the first failure saves both screens there and ends the
        // table, so that the pictures show the state in which it failed. Otherwise the remaining
        // rows run all the same, and may fail only because of this one.
        if (const char* const folder = std::getenv("SHEET"); folder && !counts) {
            host.desktop.save_screenshot(std::string(folder) + "/host.png");
            viewer.desktop.save_screenshot(std::string(folder) + "/viewer.png");
            return;
        }
    }
}

TEST_F(machines_test_t, does_at_once_what_the_settings_say) {
    // Some rows lean on these values: the ID is what replaces the alias, shown as "123 456 789",
    // and the timeout is what closes the idle session further down.
    settled_person_t host("kl.vorlix.boot_addrs=10.0.0.9:443\nkl.vorlix.id=123456789\n"
                          "kl.vorlix.alias=office@kl\nkl.security.auto_disconnect.timeout=5\n");
    settled_person_t viewer("");
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.begin();
    viewer.begin();
    // Taken before any click, as the row about the sidebar compares with it.
    const rect_t own_address = host.desktop.wait_for("Your Address").place;
    const std::string not_wanted = "Log in automatically from now on", locked = "Password required.",
                      blocked = "Logging on to the remote device is blocked by the Kelvane settings.";
    // Leaves the last answer by that button, and calls until the next one is right: the service there may
    // hear of a click too late for the first call.
    const auto call_until = [&](const char* button, const std::function<bool()>& is_right) {
        // A call that came too early leaves the same kind of answer as before, so the same button
        // closes it in the next round, too.
        return eventually([&] {
            viewer.desktop.click(button);
            viewer.call();
            // Waits for whichever answer comes, not for the right one. So a wrong one leads to the
            // next call soon, instead of using up the time.
            eventually([&] {
                return viewer.says(locked) || viewer.says(blocked) ||
                       viewer.says("Valid password or user confirmation required.");
            });
            return is_right();
        });
    };
    const change_t changes[] = {
        // In his other window, or the next
        {host,
         "User Interface",
         {"Show Kelvane ID instead of Alias"},
         [&] { return eventually([&] { return host.says("123 456 789"); }); }},
        {host,
         "User Interface",
         {"Hide sidebar in tab 'New Session'"},
         [&] {
             // Without the sidebar the text moves sideways. It may be missing for a moment while
             // the page is laid out anew, which counts as not yet.
             return eventually([&] {
                 const auto now = host.desktop.find("Your Address");
                 return now && now->place.left != own_address.left;
             });
         }},
        {host,
         "User Interface",
         {"Show tile 'Remote Device' in tab 'New Session'"},
         [&] { return eventually([&] { return !host.says("Connect"); }); }},
        {host,
         "User Interface",
         {"Open Address Book on startup"},
         [&] {
             // The windows that are open have started already, so it takes a new one. It is placed
             // over the earlier one on the right.
             host.open(1050);
             return eventually([&] { return host.says("Address Book"); });
         }},
        // To who calls, and to whom he calls
        {viewer,
         "Privacy",
         {"Custom"},
         [&] {
             viewer.desktop.type("Grandma");
             viewer.desktop.press("Return");
             viewer.call();
             // The dialog for the password stays open; the next row starts by cancelling it.
             return eventually([&] {
                 return host.says("Grandma") &&
                        viewer.says("Valid password or user confirmation required.") &&
                        viewer.says(not_wanted);
             });
         }},
        {host,
         "Security",
         {"Never show incoming session requests",
          "Allow other devices to save login information for this device"},
         [&] {
             // As long as requests are shown, the viewer reads that a password or the user's
             // confirmation will do. With nobody asked any more, only the password is left, and
             // the text changes to that.
             return call_until("Cancel", [&] { return viewer.says(locked) && !viewer.says(not_wanted); });
         }},
        {host,
         "Security",
         {"Restrict access to your device to the following Kelvane addresses:"},
         [&] { return call_until("Cancel", [&] { return viewer.says(blocked); }); }},
        {host,
         "Security",
         {"Restrict access to your device to the following Kelvane addresses:",
          "Access my device's clipboard",
          "Control my device's keyboard and mouse",
          "Create TCP tunnels"},
         [&] {
             // The first control is clicked for the second time and so lifts the restriction of
             // the row before. That row left the notice about blocking, which is closed by "OK",
             // not "Cancel".
             EXPECT_TRUE(call_until("OK", [&] { return viewer.says(locked); }));
             answer(viewer.desktop, password, [&] { return !viewer.says(locked); });
             // A click turns a right over: clipboard and input were allowed and are taken away,
             // while tunnels were not and are granted now. Hotkeys must still have their tick
             // here, as the next row removes it.
             return viewer.has("Permissions",
                               {"Synchronize clipboard",
                                "!✓ Synchronize clipboard",
                                "!✓ Control mouse and keyboard",
                                "✓ Transmit hotkeys"}) &&
                    viewer.has("Actions", {"Setup TCP tunneling", "!✗ Setup TCP tunneling"});
         }},
        // In a session that goes on
        {viewer,
         "Display",
         {"Best reaction time",
          "Show remote cursor",
          "Transmit hotkeys",
          "Follow remote cursor",
          "Follow remote window focus",
          "Original size"},
         [&] {
             // The page and the menu use different words: "Best reaction time" is "Speed" there.
             // Hotkeys had their tick in the row before, so the click takes it away.
             return viewer.has("Display settings",
                               {"✓ Speed",
                                "✓ Show remote cursor",
                                "✓ Follow remote cursor",
                                "✓ Follow remote window focus",
                                "✓ Original"}) &&
                    viewer.has("Permissions", {"!✓ Transmit hotkeys"});
         }},
        {host,
         "Security",
         {"Automatically close inactive incoming sessions"},
         [&] {
             // Only looks at the screen, since any input into the session could keep it from
             // counting as unused.
             return eventually([&] {
                 return viewer.says("The session was closed, since nobody had used it for a while.");
             });
         }},
        {host,
         "Connection",
         {"Use a specific proxy server"},
         [&] {
             // Stands in for the proxy on the viewer's computer. It only has to be connected to:
             // the port goes to one file once it listens, and the other file appears after the
             // first connection.
             const child_process_t proxy = viewer.machine.run([] {
                 vorlix::run_in_fiber([] {
                     const vorlix::test_listener_t listener(ipv4_t(0, 0, 0, 0));
                     write_file("/tmp/port", std::to_string(listener.port));
                     // A wait that runs out of time is simply started again, since the settings
                     // are still being typed meanwhile.
                     while (stream_wait_for<vorlix::accept_msg_t>(*listener.socket, vorlix::enough_time) !=
                            result_success) {
                     }
                     write_file("/tmp/called", "");
                 });
             });
             const std::string port = viewer.machine.file("/tmp/port");
             EXPECT_TRUE(eventually([&] { return !read_file(port).empty(); }));
             // From the checkbox the keyboard goes to the address, and each further Tab to the
             // next field, so the loop fills in address and port in this order.
             host.desktop.press("Tab");
             for (const std::string& text : {std::string("10.0.0.1"), read_file(port)}) {
                 host.desktop.press("ctrl+a");
                 host.desktop.type(text);
                 host.desktop.press("Tab");
             }
             // The port for direct connections is found by the number that it shows, and replaced.
             host.desktop.click("7070");
             host.desktop.press("ctrl+a");
             host.desktop.type("8080");
             host.desktop.click("Apply");
             // "Apply" covers both changes: the host must have connected to the proxy, and must
             // accept connections at the new port. The shell's /dev/tcp opens one, and "open" is
             // printed only if that succeeds.
             return eventually([&] {
                 return std::filesystem::exists(viewer.machine.file("/tmp/called")) &&
                        viewer.machine.output("bash -c '</dev/tcp/10.0.0.2/8080' 2>/dev/null && echo open") !=
                            "";
             });
         }},
    };
    expect_all(viewer, host, changes);
}

TEST_F(machines_test_t, does_in_a_session_what_the_settings_say) {
    // Both are set before the people are made, so that programs started for them can inherit them.
    // With the keyfile backend, GSettings writes plain text below ~/.config/glib-2.0, where grep
    // finds the background.
    setenv("XDG_CURRENT_DESKTOP", "MATE", 1); // whose background is a line of a file
    setenv("GSETTINGS_BACKEND", "keyfile", 1);
    settled_person_t host("kl.vorlix.boot_addrs=10.0.0.9:443\n");
    settled_person_t viewer("");
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.begin();
    viewer.begin();
    const auto has = [](const settled_person_t& who, const std::string& command) {
        return eventually([&] { return who.machine.output(command, anna) != ""; });
    };
    // The stacking list runs from the bottom to the top, so its last id is the window in front.
    // From that come the process and its arguments, and grep prints something only if it is a
    // backend; an empty output means that another window is in front.
    const std::string is_in_front = // the window about callers
        "export DISPLAY=" + host.desktop.display() +
        "; top=$(xprop -root _NET_CLIENT_LIST_STACKING | grep -o '0x[0-9a-f]*$'); "
        "ps -o args= $(xprop -id $top _NET_WM_PID | cut -d= -f2) | grep -e --backend";
    host.machine.output("convert -size 64x64 xc:blue /tmp/sea.png", anna);
    const change_t changes[] = {
        {host,
         "Privacy",
         {"Desktop Preview > Screenshot", "Alternative Screen Background > Color", "#038575"}},
        {host, "Recording", {"Automatically record incoming sessions at the session start"}},
        {viewer,
         "Recording",
         {"Automatically record outgoing sessions at the session start", "Custom path"},
         [&] {
             // The rows up to here are set before anybody has logged in, and this login shows them
             // together: recordings at both ends, the viewer's thumbnail, and the colour as the
             // host's background.
             viewer.choose_folder("/tmp/films");
             viewer.log_in();
             EXPECT_TRUE(has(host, "find ~ -name '*.kelvane'"));
             EXPECT_TRUE(has(viewer, "find /tmp/films -name '*.kelvane'"));
             EXPECT_TRUE(has(viewer, "ls ~/.kelvane/thumbnails"));
             return has(host, "grep -ri 038575 ~/.config/glib-2.0");
         }},
        {host,
         "Privacy",
         {"Alternative Screen Background > Picture", "Alternative Screen Background > Choose..."},
         [&] {
             // The session from the row before goes on, so the background has to change in the
             // middle of it.
             host.choose_path("/tmp/sea.png");
             return has(host, "grep -r sea.png ~/.config/glib-2.0");
         }},
        {viewer,
         "Privacy",
         {"Screenshot Path > Custom"},
         [&] {
             viewer.choose_folder("/tmp/pictures");
             viewer.choose("Actions", "Take screenshot");
             return has(viewer, "ls /tmp/pictures");
         }},
        {host,
         "User Interface",
         {"Upon receipt of a chat message bring the accept window to the foreground"}},
        {viewer,
         "Privacy",
         {"Chat Log > Custom path"},
         [&] {
             viewer.choose_folder("/tmp/letters");
             viewer.desktop.click("Chat");
             // Makes sure that the window isn't in front beforehand; otherwise the check after the
             // message would prove nothing.
             EXPECT_EQ(host.machine.output(is_in_front), "");
             viewer.desktop.type("Look!");
             viewer.desktop.press("Return");
             EXPECT_TRUE(has(viewer, "grep -r Look! /tmp/letters"));
             return has(host, is_in_front);
         }},
        {host,
         "Capture",
         {"Use XDamage"}, // without it, the whole screen is looked at all the time
         [&] {
             // Finds the thread named "capture" and reads how often it has gone to sleep of its
             // own accord. The count must rise in each of 12 steps of 0.25 seconds, about 3
             // seconds in all; one step without a change ends the script with no output.
             // "[-]-backend" matches the program's "--backend" but not this script's own command
             // line, and "^voluntary" leaves out the line "nonvoluntary".
             return has(host,
                        "thread=$(grep -l '^capture$' /proc/$(pgrep -f -- '[-]-backend')/task/*/comm); "
                        "looks() { grep ^voluntary ${thread%comm}status; }; "
                        "for i in $(seq 12); do before=$(looks); sleep 0.25; "
                        "[ \"$(looks)\" != \"$before\" ] || exit; done; echo yes");
         }},
        {viewer, "User Interface", {"Auto-select", "Deutsch", "Bitte starten Sie Kelvane neu."}, [&] {
             // Last in the table, because controls are found by their English texts and the
             // viewer's are German from here on.
             return eventually([&] { return viewer.says("Sprache"); }); // on the page that he was on
         }}};
    expect_all(viewer, host, changes);
}

// Each right, and the picture, as a caller's process has them.
TEST_F(machines_test_t, tells_callers_what_the_settings_say) {
    settled_person_t host("kl.vorlix.boot_addrs=10.0.0.9:443\n");
    // The prefix tells the format, as the name has no ending. This file is why "picture" is
    // expected from the start, and it is chosen by hand near the end.
    host.machine.output("convert -size 64x64 xc:red png:$HOME/.face", anna);
    computer_t viewer("");
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    host.begin();
    viewer.start_service();
    const child_process_t caller = viewer.machine.run([] {
        become(anna, "anna", display);
        test_frontend_t frontend;
        // Calls without end, a new session each time, so that what is set shows in a later call
        // even if a running session isn't told.
        for (int asked = 0;;) {
            test_view_t view;
            auto session = frontend.call(view, {.address = "10.0.0.2", .password = {}});
            const auto has_heard = [&](const char* text) {
                return view.heard().find(text) != std::string::npos;
            };
            // Either he is asked for the password, or he is let in without it; both must end the
            // wait.
            EXPECT_TRUE(eventually([&] { return has_heard("password") || has_heard("state 4"); }));
            if (has_heard("password")) { // else he has logged in before
                write_file("/tmp/asked", std::to_string(++asked));
                frontend.on_ui([&] { session->submit_password(password, true); });
            }
            EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
            // About half a second for each session, in which the file is written ten times, so
            // changes during a session are seen as well.
            for (int i = 0; i < 10; ++i) {
                std::string known;
                frontend.on_ui([&] {
                    for (const right_t& right : all_rights()) {
                        if (right.text && session->permission_state(right.permission).is_allowed())
                            known += std::string(right.key) + " ";
                    }
                    known += session->peer_identity().picture.is_empty() ? "" : "picture ";
                });
                write_file("/tmp/known", known);
                sleep_ms(50);
            }
            frontend.end(session);
        }
    });
    std::set<std::string> expected = {"audio",
                                      "input",
                                      "restart",
                                      "block_input",
                                      "lock_desk",
                                      "clipboard",
                                      "clipboard_files",
                                      "sysinfo",
                                      "user_pointer",
                                      "whiteboard",
                                      "file_manager",
                                      "vpn",
                                      "record_session",
                                      "picture"};
    std::string known;
    const auto is_known = [&] {
        // Compared as sets, so the order of the words doesn't matter. A file that is read half
        // written just doesn't match yet and is read again.
        return eventually([&] {
            known = read_file(viewer.machine.file("/tmp/known"));
            std::istringstream words(known);
            return std::set<std::string>(std::istream_iterator<std::string>(words), {}) == expected;
        });
    };
    EXPECT_TRUE(is_known()) << known;
    // Each entry names the words that the click turns over. The order matters: "privacy_feature"
    // is granted by its own row first, so that the row about keyboard and mouse can show that it
    // goes together with "input".
    const struct {
        const char* page;
        const char* control;
        std::vector<const char*> changed;
    } changes[] = {
        {"Privacy", "Hide", {"picture"}},
        {"Security", "Hear my device's sound output", {"audio"}},
        {"Security", "Restart my device", {"restart"}},
        {"Security", "Enable privacy mode", {"privacy_feature"}},
        {"Security", "Lock my device's keyboard and mouse", {"block_input"}},
        {"Security", "Lock Desktop on session end", {"lock_desk"}},
        {"Security", "Access my device's clipboard to transfer files", {"clipboard_files"}},
        {"Security", "Request system information", {"sysinfo"}},
        {"Security", "Show a coloured mouse pointer when physical input is forbidden", {"user_pointer"}},
        {"Security", "Draw on my device's screen", {"whiteboard"}},
        {"Security", "Use the file manager", {"file_manager"}},
        {"Security", "Create TCP tunnels", {"tcp_tunnel"}},
        {"Security", "Create VPN tunnels", {"vpn"}},
        {"Security", "Allow to record session", {"record_session"}},
        {"Security", "Control my device's keyboard and mouse", {"input", "privacy_feature"}},
        {"Security", "Access my device's clipboard", {"clipboard"}},
    };
    for (const auto& change : changes) {
        host.desktop.click(change.page);
        host.use(change.control);
        for (const char* const word : change.changed) {
            // A word that is there goes, and one that isn't comes. After all rows only
            // "tcp_tunnel" is left, as it was missing at the start and clicked once.
            if (expected.erase(word) == 0)
                expected.insert(word);
        }
        EXPECT_TRUE(is_known()) << change.control << ": " << known;
    }
    host.desktop.click("Privacy");
    host.use("User Image > Custom");
    host.choose_path("/home/anna/.face");
    expected.insert("picture");
    EXPECT_TRUE(is_known()) << known;
    host.desktop.click("Security");
    const std::string asked = viewer.machine.file("/tmp/asked");
    // He has called many times by now but was asked only in the first call. Once the tokens are
    // cleared, the next call needs the password again, which makes it 2.
    EXPECT_EQ(read_file(asked), "1");
    host.use("Clear all tokens");
    EXPECT_TRUE(eventually([&] { return read_file(asked) == "2"; }));
}

TEST_F(machines_test_t, does_in_networks_what_the_settings_say) {
    const test_machine_t relay;
    relay.output("ip address add 10.9.9.9 dev lo");
    const child_process_t server = relay.start(
        {.arguments = {"sh", "-c", "exec relay_server /tmp/relay 10.9.9.9 </dev/null >/tmp/settings"}});
    const std::string settings = relay.file("/tmp/settings");
    // The empty line at the end tells that the settings are complete; read earlier, they could be
    // cut off.
    EXPECT_TRUE(eventually([&] { return read_file(settings).ends_with("\n\n"); }));
    settled_person_t host(read_file(settings)), viewer(read_file(settings));
    vorlix::test_switch_t office("10.0.0.");
    const std::string gateway = office.join(relay);
    for (const settled_person_t* const who : {&host, &viewer}) {
        office.join(who->machine);
        // The relay's address lies outside the office network, on the relay's own loopback device,
        // so it is reached only by a route through the relay.
        who->machine.output("ip route add default via " + gateway);
    }
    // Appended before the host's windows open. The viewer's checks look for this name to tell
    // whether the host is shown.
    host.machine.output("printf 'kl.privacy.name.show=2\nkl.privacy.name=Grandpa\n' >>~/.kelvane/user.conf",
                        anna);
    host.begin();
    viewer.begin();
    EXPECT_TRUE(eventually(
        [&] { return viewer.desktop.mentions("Grandpa, ") && viewer.desktop.mentions(", Online"); }));
    // What the relay has stored before the first change; the row that disables waking only has to
    // make it differ.
    const std::string known = relay.file("/tmp/relay/computers"), before = read_file(known);
    const char* const search = "Search the local network for other devices";
    const char* const hide = "Hide this device from other devices";
    const change_t changes[] = {
        {host,
         "Wake-On-LAN",
         {"Disabled"},
         [&] { return eventually([&] { return read_file(known) != before; }); }},
        {host,
         "Wake-On-LAN",
         {"Enabled for the following devices only", "Add an address"},
         [&] {
             host.desktop.type("123 456 789"); // 0x075BCD15
             host.desktop.press("Return");
             // The relay's file has the ID as four bytes, the most significant first: 123456789 is
             // 07 5B CD 15.
             return eventually(
                 [&] { return read_file(known).find("\x07\x5B\xCD\x15") != std::string::npos; });
         }},
        {viewer,
         "Security",
         {"Show the online status of remote devices"},
         [&] { return eventually([&] { return !viewer.desktop.mentions(", Online"); }); }},
        {viewer,
         "Security",
         {search},
         [&] { return eventually([&] { return !viewer.says("Discovered"); }); }},
        {host, "Security", {hide}},
        {viewer,
         "Security",
         {search},
         [&] {
             viewer.desktop.wait_for("Discovered");
             // An absence can't be waited for with eventually(), which would be content at once,
             // before an answer could have come. The second click on the search has turned it on
             // again, and the row after this one shows that the name does appear once the host
             // stops hiding.
             sleep_ms(5000); // who answers is shown after three seconds
             return !viewer.desktop.mentions("Grandpa, ");
         }},
        {host,
         "Security",
         {hide},
         [&] { return eventually([&] { return viewer.desktop.mentions("Grandpa, "); }); }},
        {host,
         "Security",
         {"Restrict access to your device to the following Kelvane addresses:", "Add an address"},
         [&] {
             // With the viewer's own ID on the list, the restriction lets him through to the
             // question for the password. With an empty list, as in the first test, he would read
             // that he is blocked.
             host.desktop.type(viewer.machine.output("kelvane --get-id", anna));
             host.desktop.press("Return");
             viewer.call(host.machine.output("kelvane --get-id", anna));
             return eventually([&] { return viewer.says("Valid password or user confirmation required."); });
         }},
    };
    expect_all(viewer, host, changes);
}

} // namespace
} // namespace app
