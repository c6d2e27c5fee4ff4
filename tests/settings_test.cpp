#include "base/names.h"
#include "test_answer.h"
#include "test_people.h"
#include "test_viewer.h"

// What somebody changes in the settings holds from then on, wherever it counts, though all runs already.
namespace app {
namespace {

constexpr char password[] = "open sesame";

// Somebody who has his settings on the left, and another window on the right.
struct settled_person_t : person_t {
    explicit settled_person_t(const std::string& settings)
        : person_t(test_desktop_t::server_t::plain, {2100, 1850}) {
        machine.output("printf '" + settings + "' >~/.kelvane/system.conf", test_machine_t::anna);
        machine
            .run([] {
                become(test_machine_t::anna, "anna", ":0");
                set_password(password);
            })
            .wait();
        open(1050);
        open(0, {"--settings:ui"});
    }
    void open(int left, std::vector<std::string> arguments = {}) {
        const std::string before = windows();
        arguments.insert(arguments.begin(), PROGRAM);
        windows_.push_back(start(std::move(arguments)));
        std::string window;
        EXPECT_TRUE(eventually([&] {
            std::istringstream all(windows());
            for (std::string line; std::getline(all, line);) {
                if (before.find(line) == before.npos)
                    window = line;
            }
            return !window.empty();
        }));
        desktop.run({"xdotool", "windowmove", window, std::to_string(left), "0"});
        desktop.run({"xdotool", "windowsize", window, "1000", "1780"});
    }
    void call() {
        const auto hint = desktop.wait_for("Please enter the address of the remote device.").place;
        desktop.click(point_t{hint.left + 20, hint.bottom + 20});
        desktop.press("ctrl+a");
        desktop.type("10.0.0.2");
        desktop.press("Return");
    }
    bool says(const std::string& text) const { // not by a tooltip
        return std::ranges::any_of(desktop.shown(), [&](const auto& shown) { return shown.text == text; });
    }
    // Opens the menu anew each time.
    bool has(const char* menu, const std::vector<std::string>& items) {
        return eventually([&] {
            desktop.click(menu);
            sleep_ms(500);
            const bool is_right = std::ranges::all_of(items, [&](const std::string& item) {
                return item[0] == '!' ? !says(item.substr(1)) : says(item);
            });
            desktop.press("Escape");
            return is_right;
        });
    }

private:
    std::string windows() const {
        return machine.output("DISPLAY=" + desktop.display() +
                              " xdotool search --onlyvisible --name '^Kelvane$' 2>/dev/null");
    }
    std::vector<child_process_t> windows_;
};

TEST_F(machines_test_t, does_at_once_what_the_settings_say) {
    settled_person_t host("kl.vorlix.boot_addrs=10.0.0.9:443\nkl.vorlix.id=123456789\n"
                          "kl.vorlix.alias=office@kl\nkl.security.auto_disconnect.timeout=5\n");
    settled_person_t viewer("");
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const rect_t own_address = host.desktop.wait_for("Your Address").place;
    const std::string not_wanted = "Log in automatically from now on";
    const struct {
        settled_person_t& who;
        const char* page;
        std::vector<std::string> controls;
        std::function<bool()> counts;
    } changes[] = {
        // In his other window, or the next
        {host,
         "User Interface",
         {"Show Kelvane ID instead of Alias"},
         [&] { return eventually([&] { return host.says("123 456 789"); }); }},
        {host,
         "User Interface",
         {"Hide sidebar in tab 'New Session'"},
         [&] {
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
             viewer.desktop.click("Cancel");
             viewer.call();
             return eventually([&] { return viewer.says("Password required."); }) && !viewer.says(not_wanted);
         }},
        {host,
         "Security",
         {"Restrict access to your device to the following Kelvane addresses:"},
         [&] {
             viewer.desktop.click("Cancel");
             viewer.call();
             return eventually([&] {
                 return viewer.says("Logging on to the remote device is blocked by the Kelvane settings.");
             });
         }},
        {host,
         "Security",
         {"Restrict access to your device to the following Kelvane addresses:",
          "Access my device's clipboard",
          "Control my device's keyboard and mouse",
          "Create TCP tunnels"},
         [&] {
             viewer.desktop.click("OK");
             viewer.call();
             viewer.desktop.wait_for("Password required.");
             answer(viewer.desktop, password, [&] { return !viewer.says("Password required."); });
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
             return eventually([&] {
                 return viewer.says("The session was closed, since nobody had used it for a while.");
             });
         }},
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(change.controls[0]);
        change.who.desktop.click(change.page);
        for (const std::string& control : change.controls)
            change.who.desktop.click(control);
        const bool counts = change.counts();
        EXPECT_TRUE(counts);
        if (const char* const folder = std::getenv("SHEET"); folder && !counts) {
            host.desktop.save_screenshot(std::string(folder) + "/host.png");
            viewer.desktop.save_screenshot(std::string(folder) + "/viewer.png");
            return;
        }
    }
}

} // namespace
} // namespace app
