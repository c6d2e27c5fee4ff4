#include <gtest/gtest.h>

#include <random>
#include <set>
#include <sstream>

#include "config/resources.h"
#include "config/translations.h"
#include "desktop/test_bus.h"
#include "test_people.h"

// The program's icon beside the clock.
namespace app {
namespace {

using tray = machines_test_t;

constexpr char title[] = "Help & desk";

child_process_t open_panel(const person_t& person) {
    // Without the module that is made for our own windows.
    return person.start({"env", "-u", "GTK_MODULES", "trayer", "--edge", "top", "--widthtype", "request"});
}
std::string windows(const person_t& person) { // that the icon has opened
    return person.machine.output("pgrep -fc -- '[k]elvane --frontend'");
}

// Two people and a login screen share a computer: each has an X server, and one of them is at the screen.
class shared_computer_t {
public:
    static constexpr uint32_t anna = test_machine_t::anna, ben = test_machine_t::ben, greeter = 105;

    shared_computer_t() {
        machine.output(
            "echo 'greeter:x:105:105::/:/bin/sh' >>/etc/passwd; echo 'greeter:x:105:' >>/etc/group");
        machine.output("mkdir -m 1777 /tmp/.X11-unix");
        for (const uint32_t user : {anna, ben, greeter}) {
            const std::string socket = "/tmp/.X11-unix/X" + desktops_[user].display().substr(1);
            std::filesystem::create_hard_link(socket, machine.file(socket));
        }
        login_manager_.emplace(machine.run([&] { run_login_manager(display(greeter), greeter, "greeter"); }));
        EXPECT_TRUE(eventually([&] { return (bus_ = read_file(machine.file("/tmp/bus"))) != ""; }));
        start_service();
    }

    void log_in(uint32_t user) {
        begin_session(user);
        start(user, {"sleep", "100000"});
        if (machine.output("ls /etc/xdg/autostart") != "")
            start(user, {PROGRAM, "--tray"});
        turn_to(user);
    }
    void begin_session(uint32_t user) { // nothing runs there yet
        sessions_[user] = std::to_string(++count_);
        manage(
            "/org/freedesktop/login1",
            "AddObject /org/freedesktop/login1/session/_" + sessions_[user] +
                " org.freedesktop.login1.Session \"{'Active': <false>, 'Remote': <false>, 'User': <(uint32 " +
                std::to_string(user) +
                ", objectpath '/x')>, 'Name': <'-'>, 'Seat': <('seat0', objectpath '/')>, 'Id': <'" +
                sessions_[user] + "'>, 'Service': <'gdm-password'>, 'TTY': <''>, 'Type': <'x11'>, " +
                "'Class': <'user'>, 'Display': <'" + display(user) + "'>}\" '@a(ssss) []'");
    }
    void log_out(uint32_t user) {
        machine.output("pkill -KILL -U " + std::to_string(user));
        manage("/org/freedesktop/login1",
               "RemoveObject /org/freedesktop/login1/session/_" + std::exchange(sessions_[user], ""));
        turn_to(greeter);
    }
    void turn_to(uint32_t user) {
        for (const uint32_t each : {at_screen, user})
            if (is_logged_in(each))
                manage("/org/freedesktop/login1/session/_" + sessions_[each],
                       std::string("UpdateProperties org.freedesktop.login1.Session \"{'Active': <") +
                           (each == user ? "true" : "false") + ">}\"");
        at_screen = user;
    }
    bool is_logged_in(uint32_t user) const { return sessions_.at(user) != ""; }

    void start(uint32_t user, std::vector<std::string> arguments) {
        programs_.push_back(machine.start({.arguments = std::move(arguments),
                                           .environment = {"DISPLAY=" + display(user),
                                                           "XDG_SEAT=seat0",
                                                           "XDG_SESSION_ID=" + sessions_[user],
                                                           "DBUS_SYSTEM_BUS_ADDRESS=" + bus_,
                                                           "DBUS_SESSION_BUS_ADDRESS=unix:path=/nowhere",
                                                           "GTK_MODULES="},
                                           .user_id = user}));
    }
    void start_service() {
        service_.reset();
        service_.emplace(machine.start(
            {.arguments = {PROGRAM, "--service"}, .environment = {"DBUS_SYSTEM_BUS_ADDRESS=" + bus_}}));
    }
    // How many the user has, such as "--tray".
    int count(uint32_t user, const std::string& process) const {
        return std::stoi(
            machine.output("pgrep -c -U " + std::to_string(user) + " -f -- '[-]" + process.substr(1) + "'"));
    }
    void end(uint32_t user, const std::string& process) const {
        machine.output("pkill -KILL -o -U " + std::to_string(user) + " -f -- '[-]" + process.substr(1) + "'");
    }

    test_machine_t machine;
    uint32_t at_screen = greeter;

private:
    std::string display(uint32_t user) const { return desktops_.at(user).display(); }
    void manage(const std::string& path, const std::string& call) const {
        machine.output("gdbus call --address " + bus_ + " -d org.freedesktop.login1 -o " + path +
                       " -m org.freedesktop.DBus.Mock." + call + " >/dev/null");
    }

    std::map<uint32_t, test_desktop_t> desktops_;
    std::map<uint32_t, std::string> sessions_ = {{anna, ""}, {ben, ""}, {greeter, "1"}};
    std::optional<child_process_t> login_manager_, service_;
    std::vector<child_process_t> programs_;
    std::string bus_;
    int count_ = 1;
};

// Whoever else is logged in doesn't lead the computer's line to the relay.
TEST_F(tray, tells_the_service_the_proxies_of_who_is_at_the_screen) {
    shared_computer_t computer;
    computer.machine.output("mkdir -p /etc/kelvane; "
                            "echo kl.vorlix.boot_addrs=relay.example:443 >>/etc/kelvane/system.conf");
    computer.start_service();
    const auto proxy_of = [](uint32_t user) { return "10.0.0." + std::to_string(user % 100) + ":3128"; };
    for (const uint32_t user : {computer.anna, computer.ben}) {
        computer.begin_session(user);
        const std::string variable = "http_proxy=http://me:secret@" + proxy_of(user);
        computer.start(user, {"env", variable, "sleep", "100000"});
        computer.start(user, {"env", variable, PROGRAM, "--tray"});
    }
    for (const uint32_t user : {computer.anna, computer.ben, computer.anna}) {
        computer.turn_to(user);
        const auto known = [&] {
            return computer.machine.output(
                "grep -h found_http /etc/kelvane/system.conf | cut -d= -f2 | tr -d '\\n'");
        };
        EXPECT_TRUE(eventually([&] { return known() == proxy_of(user); })) << known();
    }
}

TEST_F(tray, is_there_for_as_long_as_its_user_wants) {
    person_t person;
    person.machine.output("echo 'kl.ui.window_title=" + std::string(title) + "' >>~/.kelvane/user.conf",
                          test_machine_t::anna);
    std::optional<child_process_t> panel(open_panel(person));
    person.open_window();
    const auto has_icon = [&] { return person.desktop.shows(title); };
    person.desktop.wait_for(title);

    // The panel dies, and comes back.
    panel.reset();
    EXPECT_TRUE(eventually([&] { return !has_icon(); }));
    panel.emplace(open_panel(person));
    person.desktop.wait_for(title);
    // One that crashes may take the icon's window with it.
    const auto icon = [&] { // "" while there is none
        return person.desktop.run(
            {"sh", "-c", "xdotool search --classname '^" + std::string(title) + "$' || true"});
    };
    const std::string taken = icon();
    person.desktop.search({"--classname", "^" + std::string(title) + "$", "windowclose"});
    EXPECT_TRUE(eventually([&] {
        const std::string found = icon();
        return !found.empty() && found != taken;
    }));
    const auto click_icon = [&](int button, const std::function<bool()>& has_worked) {
        EXPECT_TRUE(eventually([&] { // the panel may still move it, since it has just come
            person.desktop.click(title, button);
            for (int wait = 0; wait < 100 && !has_worked(); ++wait)
                sleep_ms(100);
            return has_worked();
        }));
    };
    const auto has_menu = [&] { return person.desktop.shows("Quit"); };
    click_icon(1, [&] { return windows(person) == "1\n"; });
    click_icon(3, has_menu);
    person.desktop.press("Down"); // "New Session", which stands in the window, too
    person.desktop.press("Return");
    EXPECT_TRUE(eventually([&] { return windows(person) == "2\n"; }));
    person.send("KILL", "kelvane --frontend");

    // Somebody kills it. It comes back until its user has quit it.
    person.send("KILL", "--tray");
    EXPECT_TRUE(eventually([&] { return !has_icon(); }));
    click_icon(3, has_menu);
    person.desktop.click("Quit");
    EXPECT_TRUE(eventually([&] { return !person.has("--tray"); }));
    sleep_ms(3000);
    EXPECT_FALSE(person.has("--tray"));
    EXPECT_TRUE(person.has("--local-service"));
}

// Each text that shows still, and that reads otherwise by now.
std::string texts_of(const translations_t& before, const translations_t& now, const person_t& person) {
    std::set<std::string> old_texts, new_texts;
    std::istringstream lines{std::string(embedded_resource("translations/en.txt"))};
    for (std::string line; std::getline(lines, line);) {
        const std::string key = line.substr(0, line.find('='));
        old_texts.emplace(before.translate_key(key).view());
        new_texts.emplace(now.translate_key(key).view());
    }
    std::string found;
    for (const auto& shown : person.desktop.shown())
        for (const std::string& text : {shown.text, shown.tooltip})
            if (!text.empty() && old_texts.contains(text) && !new_texts.contains(text))
                found += text + "\n";
    return found;
}

class language_choice_t {
public:
    language_choice_t() {
        person.machine.output("echo 'kl.ui.window_title=" + std::string(title) + "' >>~/.kelvane/user.conf",
                              test_machine_t::anna);
        programs_.push_back(open_panel(person));
    }
    void open(std::vector<std::string> arguments) { programs_.push_back(person.start(std::move(arguments))); }
    void choose(const std::string& name) {
        person.desktop.click(std::exchange(chosen_, name));
        person.desktop.click(name);
    }
    bool has_in_menu(const string_t& text) {
        person.desktop.click(title, 3);
        sleep_ms(300);
        const bool result = person.desktop.shows(text.c_str());
        person.desktop.press("Escape");
        return result;
    }

    person_t person;

private:
    std::vector<child_process_t> programs_;
    std::string chosen_ = "Auto-select";
};

TEST_F(tray, speaks_the_language_that_its_user_chooses) {
    language_choice_t user;
    user.open({PROGRAM});
    user.person.desktop.wait_for("Remote Device");
    user.open({PROGRAM, "--settings:ui"});
    EXPECT_TRUE(eventually([&] { return user.has_in_menu("Quit"); }));
    user.choose("Deutsch");
    EXPECT_TRUE(eventually([&] { return user.has_in_menu("Beenden"); }));
    EXPECT_TRUE(user.person.desktop.shows("Remote Device")); // until he turns to the other window
    EXPECT_TRUE(eventually([&] {
        user.person.desktop.run({"sh",
                                 "-c",
                                 "for window in $(xdotool search --onlyvisible --name \"$0\"); do "
                                 "xdotool windowactivate $window; sleep 1; done; true",
                                 title});
        return user.person.desktop.shows("Entferntes Gerät");
    }));
}

// He tries one after the other. LANGUAGES=29 stands for all.
TEST_F(tray, leaves_nothing_in_the_language_before) {
    const char* const wanted = std::getenv("LANGUAGES");
    const size_t count = wanted ? std::stoul(wanted) : 3;
    language_choice_t user;
    user.open({PROGRAM, "--settings:ui"});
    for (size_t i = 1; i < count; ++i) {
        const translations_t before(languages()[i - 1].code), now(languages()[i].code);
        SCOPED_TRACE(now.language().code);
        user.choose(now.language().name);
        user.person.desktop.click(now.translate_key("kl.cfg.ui.lang.hint").c_str()); // "Please restart..."
        EXPECT_TRUE(eventually([&] { return user.has_in_menu(now.translate_key("kl.menu.quit")); }));
        std::string left;
        EXPECT_TRUE(eventually([&] { return (left = texts_of(before, now, user.person)).empty(); },
                               std::chrono::seconds(20)))
            << left;
        user.person.desktop.wait_for(now.language().name);
    }
}

TEST_F(tray, belongs_to_who_is_at_the_screen) {
    person_t person;
    const std::string autostart = "/etc/xdg/autostart/kelvane_global_tray.desktop";
    const child_process_t login_manager =
        person.machine.run([&] { run_login_manager(person.desktop.display()); });
    std::string bus;
    ASSERT_TRUE(eventually([&] { return (bus = read_file(person.machine.file("/tmp/bus"))) != ""; }));
    const auto start = [&](std::vector<std::string> arguments, uint32_t user) {
        std::vector<std::string> environment = person.environment();
        environment.insert(environment.end(),
                           {"XDG_SEAT=seat0", "XDG_SESSION_ID=1", "DBUS_SYSTEM_BUS_ADDRESS=" + bus});
        return person.machine.start(
            {.arguments = std::move(arguments), .environment = environment, .user_id = user});
    };
    const child_process_t desktop = start({"sleep", "1000"}, test_machine_t::anna);
    const child_process_t panel = open_panel(person);
    std::optional<child_process_t> service(start({PROGRAM, "--service"}, 0));
    person.desktop.wait_for("Kelvane");
    EXPECT_EQ(person.machine.output("stat -c %a " + autostart), "644\n");

    // One is enough.
    EXPECT_EQ(start({PROGRAM, "--tray"}, test_machine_t::anna).wait(), 0);
    EXPECT_EQ(start({PROGRAM, "--tray"}, 0).wait(), 0);

    // Its user is tired of the icon, and nobody else notices.
    person.desktop.click("Kelvane", 3);
    person.desktop.click("Quit");
    EXPECT_TRUE(eventually([&] { return !person.has("--tray"); }));
    EXPECT_EQ(person.machine.output("kelvane --get-id"), "0");

    // Nor does it come back when he has locked his desktop by a login screen.
    for (const char* const is_active : {"false", "true"}) {
        person.machine.output("gdbus call --address " + bus +
                              " -d org.freedesktop.login1 -o /org/freedesktop/login1/session/_1"
                              " -m org.freedesktop.DBus.Mock.UpdateProperties org.freedesktop.login1.Session"
                              " \"{'Active': <" +
                              is_active + ">}\" >/dev/null");
        sleep_ms(3000);
    }
    EXPECT_FALSE(person.has("--tray"));

    // It goes with the service, and comes with the next one.
    service.reset();
    service.emplace(start({PROGRAM, "--service"}, 0));
    person.desktop.wait_for("Kelvane");
    person.send("TERM", "--service");
    EXPECT_TRUE(eventually([&] { return !person.has("--tray") && !person.has("--service"); }));
    EXPECT_EQ(person.machine.output("ls " + autostart + " 2>/dev/null"), "");
}

// Somebody has logged in while the computer's service was still starting.
TEST_F(tray, leaves_its_users_own_service_for_that_of_the_computer) {
    person_t person;
    const child_process_t panel = open_panel(person);
    const child_process_t early = person.start({PROGRAM, "--tray"});
    person.desktop.wait_for("Kelvane");
    EXPECT_TRUE(person.has("--local-service"));
    const child_process_t service = person.machine.start({.arguments = {PROGRAM, "--service"}});
    EXPECT_TRUE(eventually([&] { return !person.has("--local-service"); })); // it would go on taking calls
    EXPECT_TRUE(eventually([&] { return person.has("--tray"); }));
    person.desktop.wait_for("Kelvane");
}

TEST_F(tray, is_one_on_each_desktop_with_a_window) {
    shared_computer_t computer;
    const auto has = [&](uint32_t user, int count) {
        return eventually([&] { return computer.count(user, "--tray") == count; });
    };
    computer.begin_session(shared_computer_t::anna);
    computer.turn_to(shared_computer_t::anna);
    sleep_ms(1500); // a tray that comes before her desktop doesn't know her language
    EXPECT_EQ(computer.count(shared_computer_t::anna, "--tray"), 0);
    computer.start(shared_computer_t::anna, {"sleep", "100000"});
    EXPECT_TRUE(has(shared_computer_t::anna, 1));
    computer.start(shared_computer_t::anna, {PROGRAM, "--frontend"});
    EXPECT_TRUE(eventually([&] { return computer.count(shared_computer_t::anna, "--frontend") == 1; }));
    computer.log_in(shared_computer_t::ben);
    EXPECT_TRUE(has(shared_computer_t::ben, 1));

    // She isn't at the screen, but her window is still there.
    const auto her_tray = [&] { return computer.machine.output("pgrep -U anna -f -- '[-]-tray'"); };
    const std::string ended = her_tray();
    computer.end(shared_computer_t::anna, "--tray");
    EXPECT_TRUE(
        eventually([&] { return her_tray() != ended && computer.count(computer.anna, "--tray") == 1; }));
    computer.turn_to(shared_computer_t::greeter);
    EXPECT_EQ(computer.count(shared_computer_t::greeter, "--tray"), 0);
}

// People come, go and take turns, while windows, trays and the service are killed. STEPS is how often.
TEST_F(tray, is_one_on_each_desktop_in_random_lives) {
    shared_computer_t computer;
    const char* const given = std::getenv("STEPS");
    const int steps = given ? std::atoi(given) : 5;
    const uint32_t seed = given ? std::random_device()() : 1;
    std::minstd_rand random(seed); // NOLINT
    const auto describe = [&] {
        std::string text;
        for (const uint32_t user : {computer.anna, computer.ben, computer.greeter})
            text += std::to_string(user) + (user == computer.at_screen ? " at the screen, " : ", ") +
                    std::to_string(computer.count(user, "--frontend")) + " windows, " +
                    std::to_string(computer.count(user, "--tray")) + " trays; ";
        return text;
    };
    const auto is_right = [&] {
        return std::ranges::all_of(std::initializer_list<uint32_t>{computer.anna, computer.ben},
                                   [&](uint32_t user) {
                                       const int trays = computer.count(user, "--tray");
                                       const bool is_wanted = computer.is_logged_in(user) &&
                                                              (user == computer.at_screen ||
                                                               computer.count(user, "--frontend") > 0);
                                       return trays == 1 || (trays == 0 && !is_wanted);
                                   }) &&
               computer.count(computer.greeter, "--tray") == 0;
    };
    std::string story;
    const auto check = [&] {
        EXPECT_TRUE(eventually(is_right))
            << seed << ": " << story << describe()
            << computer.machine.output("ps -eo pid,user,lstart,args; tail -n 60 /var/log/kelvane.trace");
    };
    for (int step = 0; step < steps && !HasFailure(); ++step) {
        const uint32_t user = random() % 2 ? computer.anna : computer.ben;
        const uint32_t action = random() % 8;
        story += std::to_string(action) + (user == computer.anna ? "a " : "b ");
        if (!computer.is_logged_in(user))
            computer.log_in(user);
        else if (action == 0)
            computer.log_out(user);
        else if (action == 1)
            computer.turn_to(computer.greeter);
        else if (action == 2 || action == 3)
            computer.turn_to(user);
        else if (action == 4 && computer.count(user, "--frontend") < 2)
            computer.start(user, {PROGRAM, "--frontend"});
        else if (action == 5)
            computer.end(user, "--frontend");
        else if (action == 6)
            computer.end(user, "--tray");
        else if (action == 7)
            computer.start_service();
        if (random() % 3)
            continue; // the next one comes at once
        check();
        sleep_ms(given ? 1500 : 0); // another one would come by then
        check();
    }
}

} // namespace
} // namespace app
