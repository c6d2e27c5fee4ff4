/*
 * Reads from /proc which processes run, for whom and with which environment, and derives from that
 * the display and environment of a login session. read_process() gathers the facts for
 * list_processes() and find_process(). For a session, environment_of_programs() collects the
 * environments of its programs by display and vote() picks the commonest value of each variable;
 * the callers then fill gaps from the session or the user's home. A process can end at any moment,
 * so a file that can't be read counts as empty.
 */
#include "desktop/process_table.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <deque>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "base/system/user.h"
#include "base/threads/waitable.h"

namespace app {

namespace {

constexpr size_t longest_file = 4 << 20;     // arguments and environments are shorter
constexpr size_t largest_session = 32 << 20; // so that no user can fill our memory with theirs

// Valid until the buffer is used again; empty where there is no such file, or no such process any more.
std::string_view read_file_at(int folder, const char* name, std::string& buffer) {
    const fd_handle_t file(openat(folder, name, O_RDONLY | O_CLOEXEC));
    size_t length = 0;
    // Files in /proc don't tell their size, so it reads until nothing more comes; an error ends
    // the loop in the same way. The count starts as 1 only to enter it.
    for (ssize_t count = 1; file.is_valid() && count > 0 && length < longest_file; length += count) {
        // Keeps at least 4096 bytes free for each read. An empty buffer grows to 16384 bytes, and
        // doubles once less than that is left.
        if (buffer.size() - length < 4096)
            buffer.resize(std::max<size_t>(16384, 2 * buffer.size()));
        count = std::max<ssize_t>(0, read(file.fd(), buffer.data() + length, buffer.size() - length));
    }
    return {buffer.data(), length};
}

string_t read_program(int process) {
    char path[4096];
    // The link's text has no zero at its end, so only the length counts. It is -1 where the link
    // may not be read, which gives an empty program.
    const ssize_t length = readlinkat(process, "exe", path, sizeof(path));
    std::string_view found(path, std::max<ssize_t>(0, length));
    if (found.ends_with(" (deleted)")) // its file was replaced by an update
        found.remove_suffix(10);
    return found;
}

template <class Number>
Number number_in(std::string_view text) {
    // from_chars() skips no blanks itself but stops at the first character that isn't a digit:
    // "\t1000\t1000" gives 1000. A text without a number gives 0.
    text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t")));
    Number number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// The fields behind the name, which may hold anything.
std::string_view skip_fields(std::string_view text, int count) {
    // Looks for the last bracket, as the name can contain brackets and blanks. The text then
    // starts at that bracket, and each step moves on to the next blank: of "7 (a) b) S 1", one
    // step leaves " S 1" and two leave " 1".
    text.remove_prefix(std::min(text.size(), text.rfind(')')));
    for (; count > 0 && !text.empty(); --count)
        text.remove_prefix(std::min(text.size(), text.find(' ', 1)));
    return text;
}

std::optional<process_info_t> read_process(int proc, const char* number,
                                           std::optional<uint32_t> only_user = {}) {
    // Once the process has ended its folder stays empty, also when another one gets the number.
    const fd_handle_t files(openat(proc, number, O_PATH | O_DIRECTORY | O_CLOEXEC));
    // One buffer serves all three files, so what is needed from one must be taken out before the
    // next is read.
    std::string buffer;
    // Not the owner of its folder: that is root for everybody's programs that have taken root's rights.
    const std::string_view status = read_file_at(files.fd(), "status", buffer);
    // The line break makes sure that the word begins a line. The first of the numbers behind it is
    // the real user, who stays the same when a program takes root's rights.
    const size_t user = status.find("\nUid:");
    if (user == std::string_view::npos)
        return {};
    process_info_t process{
        number_in<int32_t>(number), number_in<uint32_t>(status.substr(user + 5)), 0, {}, {}};
    // Before the other files are read, which spares that work for the processes of everybody else.
    if (only_user && process.user_id != *only_user)
        return {};

    std::string_view line = read_file_at(files.fd(), "cmdline", buffer);
    while (line.ends_with('\0'))
        line.remove_suffix(1);
    // Kernel threads have no arguments, nor have processes that have ended but weren't collected
    // yet.
    if (line.empty())
        return {};
    // The length is given because the zero would otherwise end the list of separators. The blank
    // is one of them for programs that have overwritten their arguments with a single text.
    const string_t first(line.substr(0, line.find_first_of(std::string_view("\0 ", 2))));
    process.command_line = line;
    process.command_line.replace_char('\0', ' ');
    process.program = read_program(files.fd());
    // The link of another user's program often can't be read, and then the first argument has to
    // do.
    if (process.program.is_empty())
        process.program = first;

    const std::string_view facts = read_file_at(files.fd(), "stat", buffer);
    if (facts.empty())
        return {};
    // One step from the bracket leads to field 3, the state, so 20 steps lead to field 22, the
    // start time.
    process.start_time = number_in<uint64_t>(skip_fields(facts, 20));
    return process;
}

// Calls with the name of each process's folder.
template <class Call>
void for_each_process(Call call) {
    const std::unique_ptr<DIR, int (*)(DIR*)> proc(opendir("/proc"), closedir);
    // Where /proc can't be opened there is nothing to go through, and closedir() isn't called
    // either.
    while (const dirent* const entry = proc ? readdir(proc.get()) : nullptr) {
        if (entry->d_name[0] >= '0' && entry->d_name[0] <= '9')
            call(dirfd(proc.get()), entry->d_name);
    }
}

// Calls with the name and the value of each variable.
template <class Call>
void for_each_variable(std::string_view environment, Call call) {
    while (!environment.empty()) {
        const std::string_view variable = environment.substr(0, environment.find('\0'));
        environment.remove_prefix(std::min(environment.size(), variable.size() + 1));
        // Only the first = separates: "A=b=c" gives "A" and "b=c". An entry without one is a name
        // with an empty value.
        const size_t end = std::min(variable.size(), variable.find('='));
        call(variable.substr(0, end), variable.substr(std::min(variable.size(), end + 1)));
    }
}

// Of several variables with the same name the last counts. A missing one can't be told from an
// empty one.
std::string_view variable_of(std::string_view environment, std::string_view wanted) {
    std::string_view found;
    for_each_variable(environment, [&](std::string_view name, std::string_view value) {
        if (name == wanted)
            found = value;
    });
    return found;
}

// For each variable the value that most of them have; of equals, the one seen first.
environment_t vote(const std::vector<std::string_view>& environments) {
    struct votes_t {
        // How often the value was seen, and the running number it got when it was new, which
        // settles ties.
        uint32_t count = 0;
        uint32_t first = 0;
    };
    std::unordered_map<std::string_view, std::unordered_map<std::string_view, votes_t>> variables;
    uint32_t number = 0;
    for (const std::string_view environment : environments) {
        for_each_variable(environment, [&](std::string_view name, std::string_view value) {
            votes_t& votes = variables[name][value];
            if (votes.count++ == 0)
                votes.first = ++number;
        });
    }
    environment_t result;
    for (auto& [name, values] : variables) {
        // This also adds an empty value where there was none. It wins only if it is alone: if five
        // programs have a variable empty and one has "x", the result is "x".
        values[""].count = 0; // an empty value never outvotes another
        const auto most = std::ranges::max_element(values, [](const auto& a, const auto& b) {
            // The complement turns the order round, so that of two values with equal counts the
            // one with the smaller number is the greater: ~1 is more than ~3.
            return std::pair(a.second.count, ~a.second.first) < std::pair(b.second.count, ~b.second.first);
        });
        result.emplace(name, most->first);
    }
    return result;
}

// What the session's programs have at its own display, else at the one with most of them.
environment_t environment_of_programs(const login_session_t& session) {
    // The views in displays point into these texts. A deque leaves its elements where they are
    // when it grows, whereas a vector would move them.
    std::deque<std::string> texts;
    std::map<std::string_view, std::vector<std::string_view>> displays;
    size_t kept = 0;
    std::string buffer;
    for_each_process([&](int proc, const char* number) {
        struct stat about {};
        const std::string path = std::string(number) + "/environ";
        if (fstatat(proc, path.c_str(), &about, 0) != 0 || about.st_uid != session.user_id)
            return;
        const std::string_view read = read_file_at(proc, path.c_str(), buffer);
        // Counts everything read for this user and never shrinks. Once the limit is passed all
        // further programs are left out, and those before decide.
        kept += read.size();
        if (kept > largest_session)
            return;
        // A session with neither seat nor id can't be told apart, so all programs of its user
        // count. Otherwise both must agree, and a program without a seat fits a session without
        // one.
        if ((!session.seat.is_empty() || !session.id.is_empty()) &&
            (variable_of(read, "XDG_SEAT") != session.seat.view() ||
             variable_of(read, "XDG_SESSION_ID") != session.id.view()))
            return;
        // The view points into the buffer, which the next process overwrites, so the text is
        // copied before it is kept.
        const std::string_view text = texts.emplace_back(read);
        displays[variable_of(text, "DISPLAY")].push_back(text);
    });

    auto display = displays.find(session.display);
    if (display == displays.end() || session.display.is_empty())
        display = std::ranges::max_element(displays, [](const auto& a, const auto& b) {
            // Any display beats none, and only then does the number of programs count: three
            // programs at ":0" win against forty without a display.
            return std::pair(!a.first.empty(), a.second.size()) <
                   std::pair(!b.first.empty(), b.second.size());
        });
    return display == displays.end() ? environment_t() : vote(display->second);
}

// Takes a copy, because looking up a missing variable adds it.
display_server_t server_of(environment_t environment) {
    // A Wayland desktop has an X server, too, but that shows only some of its windows.
    if (!environment["WAYLAND_DISPLAY"].is_empty() || environment["XDG_SESSION_TYPE"] == "wayland")
        return display_server_t::other;
    return environment["DISPLAY"].is_empty() ? display_server_t::none : display_server_t::x11;
}

} // namespace

std::vector<process_info_t> list_processes(uint32_t user_id) {
    std::vector<process_info_t> found;
    for_each_process([&](int proc, const char* number) {
        if (auto process = read_process(proc, number, user_id))
            found.push_back(std::move(*process));
    });
    return found;
}

std::optional<process_info_t> find_process(int32_t pid) {
    const fd_handle_t proc(open("/proc", O_PATH | O_DIRECTORY | O_CLOEXEC));
    return read_process(proc.fd(), std::to_string(pid).c_str());
}

string_t control_group(int32_t pid) {
    std::string buffer;
    // The text is copied into the result before the buffer goes.
    return read_file_at(AT_FDCWD, ("/proc/" + std::to_string(pid) + "/cgroup").c_str(), buffer);
}

environment_t process_environment(int32_t pid, uint32_t user_id) {
    // The open folder ties the check of the owner and the reading to the same process, even if its
    // number is given to another one in between.
    const fd_handle_t process(
        open(("/proc/" + std::to_string(pid)).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    struct stat about {};
    environment_t environment;
    if (fstatat(process.fd(), "environ", &about, 0) != 0 || about.st_uid != user_id)
        return environment;
    std::string buffer;
    for_each_variable(read_file_at(process.fd(), "environ", buffer),
                      [&](std::string_view name, std::string_view value) {
                          environment.insert_or_assign(string_t(name), string_t(value));
                      });
    return environment;
}

// Accepts ":0", and takes 10 from ":10.0", where the number ends at the dot. "host:0", a lone ":"
// and a number too large for 32 bits give none.
std::optional<uint32_t> local_display(char_view_t display) {
    uint32_t number = 0;
    const char* const end = display.data() + display.size();
    if (!display.starts_with(':') || display.find_first_not_of("0123456789.", 1) != display.npos ||
        std::from_chars(display.data() + 1, end, number).ec != std::errc())
        return {};
    return number;
}

environment_t login_session_environment(const login_session_t& session) {
    environment_t environment = environment_of_programs(session);

    string_t& shown_at = environment["DISPLAY"];
    if (shown_at.is_empty())
        shown_at = session.display;
    // The lookup above has added the variable. It is removed if it stayed empty, so that no
    // program is started with an empty display; the same goes for XAUTHORITY below.
    if (shown_at.is_empty())
        environment.erase("DISPLAY");

    string_t& authority = environment["XAUTHORITY"];
    const auto account = authority.is_empty() ? find_user(session.user_id) : std::nullopt;
    // X programs use this file by default. It is named only if this process can read it.
    if (account && access((account->home + "/.Xauthority").c_str(), R_OK) == 0)
        authority = account->home + "/.Xauthority";
    if (authority.is_empty())
        environment.erase("XAUTHORITY");
    return environment;
}

string_t login_session_display(const login_session_t& session) {
    // In a session with an id that isn't a login screen, the display it states isn't enough: its
    // programs are asked, and the result stays empty until some run there.
    const bool may_be_early = !session.id.is_empty() && !session.is_login_screen;
    if (!session.display.is_empty() && !may_be_early)
        return session.display;
    return environment_of_programs(session)["DISPLAY"];
}

display_server_t login_session_server(const login_session_t& session) {
    // A session known to be X11 spares the way through all processes.
    return session.is_x11 ? display_server_t::x11 : server_of(environment_of_programs(session));
}

display_server_t own_server() {
    // /proc shows the environment this process was started with, so variables set later don't
    // change the answer.
    return server_of(process_environment(getpid(), getuid()));
}

} // namespace app
