#pragma once

#include <fcntl.h>
#include <grp.h>
#include <gtest/gtest.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "base/files/test_support.h"
#include "base/system/geometry.h"
#include "base/threads/test_support.h"

// For tests only: a desktop of the test's own, used as a person uses it.
//
//   test_desktop_t desktop;                                   // an X server; DISPLAY names it
//   desktop.start_window_manager();
//   const child_process_t program = desktop.start({"build/.../widget_gallery", "--page", "dialogs"});
//   desktop.click("Accept");                                  // waits until that text is to be seen
//   desktop.type("secret");
//   desktop.press("Return");
//   desktop.save_screenshot("accepted.png");
//
// Whatever it starts ends with it, or with the test, however that ends.
namespace base {

constexpr uint32_t ordinary_user_id = 65534; // "nobody": has no rights, and isn't a system's own user

// From here on, ten users whose processes are all of this test: others run at the same time. A namespace of
// an ordinary user has them, too.
inline const uint32_t own_users = 10000 + 10 * (static_cast<uint32_t>(getpid()) % 5000);

struct test_program_t {
    std::vector<std::string> arguments = {};   // the first is the program, a path or a name
    std::vector<std::string> environment = {}; // "NAME=value" each, beside that of the test
    std::optional<uint32_t> user_id = {};      // only root can become somebody else
    std::string output = {};                   // the file that gets what it writes
    int descriptor = -1;                       // it gets this one as its descriptor 3
    int last_signal = SIGKILL;                 // it gets this when the thread that started it ends
};

inline child_process_t start_program(const test_program_t& program) {
    std::vector<std::string> variables = program.environment;
    for (char** variable = environ; *variable; ++variable) {
        const std::string name = std::string(*variable).substr(0, std::string(*variable).find('=') + 1);
        if (std::ranges::none_of(program.environment,
                                 [&](const std::string& own) { return own.starts_with(name); }))
            variables.push_back(*variable);
    }
    const auto pointers = [](const std::vector<std::string>& texts) {
        std::vector<char*> result;
        for (const std::string& text : texts)
            result.push_back(const_cast<char*>(text.c_str()));
        result.push_back(nullptr);
        return result;
    };
    const std::vector<char*> arguments = pointers(program.arguments);
    const std::vector<char*> environment = pointers(variables);
    const uint32_t user = program.user_id.value_or(getuid());

    return child_process_t([&] { // other threads of the test may hold any lock now: system calls only
        if (user != getuid() &&
            (setgroups(0, nullptr) || setresgid(user, user, user) || setresuid(user, user, user)))
            return 126;
        prctl(PR_SET_PDEATHSIG, program.last_signal);
        if (program.descriptor >= 0)
            dup2(program.descriptor, 3);
        if (!program.output.empty()) {
            const int file = open(program.output.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644);
            dup2(file, 1);
            dup2(file, 2);
        }
        execvpe(arguments[0], arguments.data(), environment.data());
        return 127;
    });
}

// An X server that takes connections: the file of its socket comes before that. If the arguments name no
// display, it looks for a free number itself. `start` is start_program(), or does the same on another
// machine.
struct test_x_server_t {
    template <class Start>
    test_x_server_t(test_program_t program, Start start) : process(start_and_wait(program, start)) {}

    std::string display; // ":7"; the start of the process fills it in
    child_process_t process;

private:
    template <class Start>
    child_process_t start_and_wait(test_program_t& program, Start& start) {
        // Without -noreset its keymap would go with the last client.
        for (const char* argument : {"-displayfd", "3", "-noreset", "-ac", "-nolisten", "tcp", "-dpi", "96"})
            program.arguments.emplace_back(argument);
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe");
        program.descriptor = ends[1];
        program.last_signal = SIGTERM; // then it takes its lock away
        child_process_t server = start(program);
        close(ends[1]);
        display = ":";
        for (char c = 0; read(ends[0], &c, 1) == 1 && c != '\n';)
            display += c;
        close(ends[0]);
        if (display == ":")
            throw std::runtime_error("The X server doesn't start: " + read_file(program.output));
        return server;
    }
};

class test_desktop_t {
public:
    enum class server_t {
        plain,     // one screen, whose size stays
        no_gl,     // the same, without GLX
        no_damage, // the same, without DAMAGE
        monitors,  // RandR has 16 monitors, of which the first is connected
        devices,   // the same, with "mouse", "keyboard" and "touchscreen", whose sockets are in path()
    };
    // The depth is that of a plain server: 16, 24 or 30 bits a pixel.
    explicit test_desktop_t(extent_t size = {1280, 800}, server_t server = server_t::plain, int depth = 24);
    ~test_desktop_t();
    test_desktop_t(const test_desktop_t&) = delete;
    test_desktop_t& operator=(const test_desktop_t&) = delete;

    const std::string& display() const { return display_; }                       // ":7"
    std::string path(const char* name) const { return (folder_ / name).c_str(); } // in a folder for all users
    int server_pid() const { return server_->process.pid(); }
    void stop_server(); // at once, as when it crashes

    // Plugs in another monitor, "DUMMY1" to "DUMMY15", with modes such as "800x600". It comes on by
    // set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0"): any options of "xrandr --output".
    void connect_monitor(const std::string& name, const std::vector<std::string>& modes);
    void set_monitor(const std::string& name, const std::string& options);

    void start_window_manager();
    // Runs it at this display as an ordinary user, whose home is the folder above.
    child_process_t start(std::vector<std::string> arguments, std::vector<std::string> environment = {});

    // The pointer and the keys, for every program alike. Each returns when the X server has them, and a click
    // when its window is to get it before all that follows.
    void move(point_t to) { xdotool({"mousemove", std::to_string(to.x), std::to_string(to.y)}); }
    void hold(int button = 1) { xdotool({"mousedown", std::to_string(button)}); }
    void release(int button = 1) {
        xdotool({"mouseup", std::to_string(button)});
        wait_for_manager(button);
    }
    void click(point_t at, int button = 1) {
        move(at);
        xdotool({"click", std::to_string(button)});
        wait_for_manager(button);
    }
    void press(const std::string& key) { xdotool({"key", key}); } // "Return", "ctrl+a"
    void hold_key(const std::string& key) { xdotool({"keydown", key}); }
    void release_key(const std::string& key) { xdotool({"keyup", key}); }
    void type(const std::string& text) { xdotool({"type", "--delay", "5", "--", text}); }

    // Which windows have this title, for "xdotool search --name". Behind " - " a window may say more.
    static std::string titled(const std::string& title) { return "^" + title + "( - .*)?$"; }
    // The inner area of the visible window with this title, and the wait until there is one.
    std::optional<rect_t> find_window(const std::string& title) const;
    rect_t wait_for_window(const std::string& title) const;
    // Brings it to the front, also if it is an icon, and returns once it has the keyboard.
    void turn_to(const std::string& title) const;
    void resize_window(const std::string& title, extent_t size);
    // What xdotool does with the windows that it finds: {"--name", "^paper$", "windowfocus"}.
    void search(std::vector<std::string> arguments) const;

    // What the windows of GTK programs show, also of the test itself: each text with its place on the screen,
    // and with the tooltip that it has or stands in.
    struct shown_t {
        rect_t place;
        std::string text;
        std::string tooltip;
    };
    std::vector<shown_t> shown() const;
    bool shows(const std::string& text) const { return find(text).has_value(); }
    std::optional<shown_t> find(const std::string& text) const; // by its text, else by its tooltip
    bool mentions(const std::string& part) const {              // within a longer text
        return std::ranges::any_of(
            shown(), [&](const shown_t& shown) { return shown.text.find(part) != shown.text.npos; });
    }
    shown_t wait_for(const std::string& text) const;
    void click(const std::string& text, int button = 1) { click(wait_for(text).place.center(), button); }

    void save_screenshot(const std::string& path) const { run({"import", "-window", "root", path}); }
    std::string pixel(point_t at) const; // "#RRGGBB"

    // Runs a command at this display. What it writes; a failure ends the test.
    std::string run(std::vector<std::string> arguments) const;

private:
    void xdotool(std::vector<std::string> arguments) const {
        arguments.insert(arguments.begin(), "xdotool");
        run(std::move(arguments));
    }
    void wait_for_manager(int button) const;
    std::string find_window_id(const std::string& title) const;

    const scratch_dir_t folder_;
    std::string display_;
    std::optional<test_x_server_t> server_;
    std::optional<child_process_t> window_manager_;
};

inline test_desktop_t::test_desktop_t(extent_t size, server_t server, int depth) {
    chmod(folder_.path().c_str(), 0777);
    const std::string width = std::to_string(size.width);
    const std::string height = std::to_string(size.height);
    std::vector<std::string> arguments;
    if (server == server_t::plain || server == server_t::no_gl || server == server_t::no_damage) {
        arguments = {"Xvfb", "-screen", "0", width + "x" + height + "x" + std::to_string(depth)};
        if (server != server_t::plain)
            arguments.insert(arguments.end(), {"-extension", server == server_t::no_gl ? "GLX" : "DAMAGE"});
    } else {
        std::string devices;
        if (server == server_t::devices) {
            std::string layout = "Section \"ServerLayout\"\nIdentifier \"layout\"\nScreen \"screen\"\n";
            for (const auto& [name, type] : {std::pair<std::string, std::string>("mouse", "Pointer"),
                                             {"keyboard", "Keyboard"},
                                             {"touchscreen", "Touch"}}) {
                devices += "Section \"InputDevice\"\nIdentifier \"" + name + "\"\nDriver \"inputtest\"\n" +
                           "Option \"DeviceType\" \"" + type + "\"\nOption \"SocketPath\" \"" +
                           path(name.c_str()) + "\"\nEndSection\n";
                layout += "InputDevice \"" + name + "\"\n";
            }
            devices += layout + "EndSection\n";
        }
        write_file(path("xorg.conf"),
                   R"(
            Section "ServerFlags"
                Option "AutoAddDevices" "off"
            EndSection
            Section "Device"
                Identifier "card"
                Driver "dummy"
                VideoRam 256000
            EndSection
            Section "Monitor"
                Identifier "monitor"
                HorizSync 5-1000
                VertRefresh 5-200
            EndSection
            Section "Screen"
                Identifier "screen"
                Device "card"
                Monitor "monitor"
                DefaultDepth 24
                SubSection "Display"
                    Depth 24
                    Modes ")" +
                       width + "x" + height + R"("
                    Virtual 7680 4320
                EndSubSection
            EndSection
)" + devices);
        arguments = {"/usr/lib/xorg/Xorg",
                     "-config",
                     path("xorg.conf"),
                     "-logfile",
                     path("xorg.log"),
                     "-novtswitch",
                     "-sharevts"};
    }
    server_.emplace(test_program_t{.arguments = arguments, .output = path("server.log")}, start_program);
    display_ = server_->display;
    setenv("DISPLAY", display_.c_str(), 1);
    if (server != server_t::devices) // on a busy machine, keys are down for long enough to type again
        run({"xset", "r", "off"});
#ifdef WINDOW_TEXTS // the path of the module that tells texts: tests that use shown() define it
    setenv("GTK_MODULES", WINDOW_TEXTS, 1);
    setenv("WINDOW_TEXTS", folder_.path().c_str(), 1);
#endif
}

inline test_desktop_t::~test_desktop_t() {
    window_manager_.reset();
    if (server_) {
        ::kill(server_->process.pid(), SIGTERM); // so that it takes its socket and its lock away
        server_->process.wait();
    }
}

inline void test_desktop_t::stop_server() {
    // Its files first: once it is dead, another server may take the number.
    std::filesystem::remove("/tmp/.X11-unix/X" + display_.substr(1));
    std::filesystem::remove("/tmp/.X" + display_.substr(1) + "-lock");
    server_.reset();
}

inline std::string test_desktop_t::run(std::vector<std::string> arguments) const {
    const std::string name = arguments.front();
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        throw std::runtime_error("no pipe");
    // The shell puts the pipe, descriptor 3, in the place of the standard output.
    arguments.insert(arguments.begin(), {"sh", "-c", "exec \"$@\" >&3 3>&-", "sh"});
    child_process_t process = start_program(
        {.arguments = arguments, .environment = {"DISPLAY=" + display_}, .descriptor = ends[1]});
    close(ends[1]);
    std::string written;
    char buffer[4096];
    for (ssize_t count = 0; (count = read(ends[0], buffer, sizeof(buffer))) > 0;)
        written.append(buffer, count);
    close(ends[0]);
    if (const int status = process.wait())
        throw std::runtime_error(name + " ended with " + std::to_string(status));
    return written;
}

inline void test_desktop_t::connect_monitor(const std::string& name, const std::vector<std::string>& modes) {
    for (const std::string& mode : modes)
        run({"xrandr", "--addmode", name, mode});
}

inline void test_desktop_t::set_monitor(const std::string& name, const std::string& options) {
    std::vector<std::string> arguments = {"xrandr", "--output", name};
    std::istringstream words(options);
    for (std::string word; words >> word;)
        arguments.push_back(word);
    run(arguments);
    run({"xrandr"}); // this server notices only when it is asked that a monitor is connected now
}

inline void test_desktop_t::start_window_manager() {
    // It says that it is there before it looks for windows, and loses one that comes between the two. Its
    // startup command runs after both.
    const std::string started = path("managed");
    window_manager_.emplace(
        start_program({.arguments = {"openbox", "--sm-disable", "--startup", "touch " + started},
                       .environment = {"DISPLAY=" + display_, "HOME=" + path("")},
                       .output = path("openbox.log")}));
    EXPECT_TRUE(eventually([&] { return std::filesystem::exists(started); }));
}

// A window manager looks at a click first. Until it has passed that on, the button counts as down, and a key
// would overtake it.
inline void test_desktop_t::wait_for_manager(int button) const {
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> server(
        xcb_connect(display_.c_str(), nullptr), xcb_disconnect);
    const xcb_setup_t* const setup = xcb_get_setup(server.get());
    if (!setup) // the click has ended it
        return;
    const xcb_window_t root = xcb_setup_roots_iterator(setup).data->root;
    EXPECT_TRUE(eventually([&] {
        xcb_query_pointer_reply_t* const pointer =
            xcb_query_pointer_reply(server.get(), xcb_query_pointer(server.get(), root), nullptr);
        const bool is_down = pointer && pointer->mask & XCB_BUTTON_MASK_1 << (button - 1);
        std::free(pointer);
        return !is_down;
    }));
}

inline child_process_t test_desktop_t::start(std::vector<std::string> arguments,
                                             std::vector<std::string> environment) {
    environment.insert(environment.end(),
                       {"DISPLAY=" + display_, std::string("HOME=") + folder_.path().c_str(), "USER=nobody"});
    return start_program({.arguments = std::move(arguments),
                          .environment = std::move(environment),
                          .user_id = getuid() == 0 ? ordinary_user_id : getuid()});
}

inline std::string test_desktop_t::find_window_id(const std::string& title) const {
    try {
        const std::string found = run({"xdotool", "search", "--onlyvisible", "--name", titled(title)});
        return found.substr(0, found.find('\n'));
    } catch (const std::runtime_error&) { // there is none
        return "";
    }
}

inline std::optional<rect_t> test_desktop_t::find_window(const std::string& title) const {
    const std::string id = find_window_id(title);
    if (id.empty())
        return {};
    std::string text;
    try {
        text = run({"xwininfo", "-id", id});
    } catch (const std::runtime_error&) { // it has just gone
        return {};
    }
    const auto number = [&text](const std::string& name) {
        return std::atoi(text.c_str() + text.find(name + ":") + name.length() + 1);
    };
    return rect_t({number("Absolute upper-left X"), number("Absolute upper-left Y")},
                  {number("Width"), number("Height")});
}

inline rect_t test_desktop_t::wait_for_window(const std::string& title) const {
    std::optional<rect_t> found;
    if (!eventually([&] { return (found = find_window(title)).has_value(); }))
        throw std::runtime_error("There is no window \"" + title + "\"");
    return *found;
}

inline void test_desktop_t::turn_to(const std::string& title) const {
    EXPECT_TRUE(eventually([&] { // "--sync" doesn't wait where no window has the keyboard yet
        search({"--name", titled(title), "windowmap", "windowactivate", "--sync"});
        const std::string active = run({"sh", "-c", "xdotool getactivewindow getwindowname || true"});
        return active == title + "\n" || active.starts_with(title + " - ");
    })) << title;
}

// It fails where some window goes meanwhile, and then begins anew.
inline void test_desktop_t::search(std::vector<std::string> arguments) const {
    arguments.insert(arguments.begin(),
                     {"timeout", "180", "sh", "-c", "until xdotool search \"$@\"; do :; done", "sh"});
    run(std::move(arguments));
}

inline void test_desktop_t::resize_window(const std::string& title, extent_t size) {
    search({"--onlyvisible",
            "--name",
            titled(title),
            "windowsize",
            std::to_string(size.width),
            std::to_string(size.height)});
    EXPECT_TRUE(eventually([&] { return wait_for_window(title).extent() == size; })) << title;
}

inline std::string test_desktop_t::pixel(point_t at) const {
    const std::string place = "1x1+" + std::to_string(at.x) + "+" + std::to_string(at.y);
    const std::string text = run({"import", "-window", "root", "-crop", place, "-depth", "8", "txt:-"});
    return text.substr(text.find('#', 1), 7); // behind the heading, which begins with one
}

inline std::vector<test_desktop_t::shown_t> test_desktop_t::shown() const {
    std::vector<shown_t> result;
    for (const auto& file : std::filesystem::directory_iterator(folder_.path().c_str())) {
        if (file.path().extension() != ".texts")
            continue;
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        file.path().string().copy(address.sun_path, sizeof(address.sun_path) - 1);
        const int connection = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
        std::string written;
        if (connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0) {
            char buffer[4096];
            for (ssize_t count = 0; (count = read(connection, buffer, sizeof(buffer))) > 0;)
                written.append(buffer, count);
        }
        close(connection);
        // "left top right bottom", text and tooltip, each with a NUL behind it
        for (std::istringstream fields(written); !written.empty();) {
            shown_t shown;
            std::string place;
            if (!std::getline(fields, place, '\0') || !std::getline(fields, shown.text, '\0') ||
                !std::getline(fields, shown.tooltip, '\0'))
                break;
            rect_t& found = shown.place;
            std::istringstream(place) >> found.left >> found.top >> found.right >> found.bottom;
            result.push_back(shown);
        }
    }
    return result;
}

inline std::optional<test_desktop_t::shown_t> test_desktop_t::find(const std::string& text) const {
    const std::vector<shown_t> all = shown();
    for (const auto member : {&shown_t::text, &shown_t::tooltip}) {
        const auto found = std::ranges::find(all, text, member);
        if (found != all.end())
            return *found;
    }
    return {};
}

inline test_desktop_t::shown_t test_desktop_t::wait_for(const std::string& text) const {
    // Where it has come to rest: a window manager still moves a window that has just appeared.
    std::optional<shown_t> found;
    if (eventually([&] {
            const std::optional<shown_t> before = std::exchange(found, find(text));
            if (found && before && found->place == before->place)
                return true;
            usleep(found ? 100000 : 0);
            return false;
        }))
        return *found;
    std::string others;
    for (const shown_t& other : shown())
        others += "\n  " + other.text;
    throw std::runtime_error("No window shows \"" + text + "\", but:" + others);
}

} // namespace base
