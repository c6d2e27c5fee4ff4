/*
 * Runs what may block on the disk in disk threads, and brings the outcome back through one port.
 * Opening finds a folder there, but `folder_` changes only when the answer arrives. The other
 * calls work on the folder that was open when they were made, as they take a copy of it. What a
 * method returns is a shared pointer that keeps its callback alive, so a caller who drops it hears
 * nothing more. Where no disk thread takes the work, the caller is told io_file_busy through his
 * callback.
 */
#include "channels/files/local_files.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "base/files/directories.h"
#include "base/files/paths.h"
#include "base/system/clocks.h"
#include "base/system/user.h"
#include "base/threads/disk_thread.h"
#include "channels/files/file_answer.h"
#include "channels/files/file_walk.h"
#include "channels/files/folder_reader.h"

namespace app {

namespace {

constexpr uint64_t part_pause_ms = 100;
// The process's umask may take more bits off.
constexpr uint32_t folder_mode = 0755;

// The other computer's user types here, too, and a shell would do more for him than look up a variable or the
// names in one folder: "${PATH:=/tmp}" assigns, and "/*/*/*/*" and "${a:-${a:-" take hours and all memory.
bool is_expanded(char_view_t typed) {
    constexpr char_view_t letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_";
    constexpr char_view_t wildcards = "*?[";
    if (typed.size() >= PATH_MAX)
        return false;
    // Each "$" needs a plain name behind it, in braces or not: "$HOME" and "${HOME}" pass, while
    // "$(ls)", "${a:-b}" and a "$" at the end are refused.
    for (size_t at = typed.find('$'); at != typed.npos; at = typed.find('$', at + 1)) {
        const bool is_braced = typed.substr(at + 1).starts_with('{');
        const size_t name = at + 1 + is_braced;
        // A name that runs to the end gives npos, which min() turns into the size, so that
        // substr() below gets a valid position.
        const size_t end = std::min(typed.find_first_not_of(letters, name), typed.size());
        if (end == name || (is_braced && !typed.substr(end).starts_with('}')))
            return false;
    }
    const size_t next_name = typed.find_first_of("/ ", typed.find_first_of(wildcards));
    return typed.find_first_of(wildcards, next_name) == typed.npos;
}

// A name that exists is taken as it stands: "a*" and "$HOME" are names, too.
io_result_t find_typed_folder(const string_t& path, const string_t& open, folder_t& folder) {
    const string_t clean = path_clean(path);
    if (clean.is_empty() || clean == "/")
        return find_folder("/", folder);
    // The expansion is worked out before the first try, but used only if neither the typed path
    // nor the cleaned one is found. An empty one is skipped, as it would lead to the open folder
    // itself.
    for (const string_t& typed : {path, clean, is_expanded(clean) ? shell_expand_words(clean) : string_t()}) {
        if (typed.is_empty())
            continue;
        const bool is_whole = path_is_absolute(typed);
        if (find_folder(is_whole ? typed : path_append(open, typed), folder) == io_ok)
            return io_ok;
    }
    // Nothing was found, so the result to report is the one for the cleaned path, not for its
    // expansion.
    return find_folder(path_is_absolute(clean) ? clean : path_append(open, clean), folder);
}

io_result_t find_place(file_place_t place, const string_t& open, folder_t& folder) {
    switch (place) {
    case file_place_t::parent: {
        // realpath() follows links before it goes up: from "/a/link" that leads to "/b/c", the
        // parent is "/b". If it fails, as when the open folder is gone, the root is taken. The
        // text it returns is from malloc(), hence free().
        const std::unique_ptr<char, decltype(&free)> parent(
            realpath(path_append(open, "..").c_str(), nullptr), &free);
        return find_folder(parent ? parent.get() : "/", folder);
    }
    case file_place_t::desktop:
        return find_folder(user_folder_file_path({}), folder);
    case file_place_t::temporary:
        return find_folder(temp_path({}), folder);
    default:
        return find_folder(home_dir(), folder);
    }
}

} // namespace

// Ends when its caller drops it, or another folder is opened.
struct local_files_t::listing_t {
    std::shared_ptr<on_news_t> then;
    file_call_t reading;

    // Whoever holds the listing may keep it after this. It is only emptied, so a second call does
    // no harm.
    void end() {
        then = nullptr;
        reading = nullptr;
    }
};

file_call_t local_files_t::list(const string_t& pattern, on_news_t tell) {
    const auto listing = std::make_shared<listing_t>();
    // Only one listing runs at a time, so a new one ends the one before. `listing_` is weak: the
    // caller alone decides how long it lives.
    if (const auto old = listing_.lock())
        old->end();
    listing_ = listing;
    listing->then = std::make_shared<on_news_t>(std::move(tell));
    const file_answer_t<const folder_news_t&> answer(port_, listing->then);
    listing->reading = read_folder(folder_, pattern, [answer](const folder_news_t& news) {
        // The return value tells the reader whether anyone still waits for more.
        answer(news);
        return answer.is_wanted();
    });
    if (!listing->reading)
        answer(folder_news_t{.result = io_file_busy});
    return listing;
}

local_files_t::local_files_t(dispatcher_t& home) : port_(std::make_shared<msg_port_t>(home)) {
    port_->open();
    folder_.path = home_dir();
}

local_files_t::~local_files_t() {
    // An open_found() that is under way holds a bare `this`, which it uses only in what the port
    // runs. So the port has to be closed before the members go.
    port_->close();
    if (const auto listing = listing_.lock())
        listing->end();
}

file_call_t local_files_t::open(const string_t& path, on_folder_t then) {
    // The path is copied here, since the disk thread must not read `folder_` while an answer may
    // change it.
    return open_found(
        [path, open = folder_.path](folder_t& found) { return find_typed_folder(path, open, found); },
        std::move(then));
}

file_call_t local_files_t::open_place(file_place_t place, on_folder_t then) {
    return open_found(
        [place, open = folder_.path](folder_t& found) { return find_place(place, open, found); },
        std::move(then));
}

file_call_t local_files_t::open_found(const callable_t<io_result_t(folder_t&)>& find, on_folder_t then) {
    const auto call = std::make_shared<on_folder_t>(std::move(then));
    // Each call takes the next number. If call 1 answers after call 2 was made, 1 is no longer
    // `opened_`, and it fails without touching `folder_`, even if 2 fails later. A call that was
    // dropped changes nothing, but it has still overtaken those before it.
    const auto finish = [this, number = ++opened_, weak = std::weak_ptr(call)](io_result_t result,
                                                                               const folder_t& found) {
        const auto wanted = weak.lock();
        if (!wanted)
            return;
        if (result == io_ok && number != opened_)
            result = io_file_busy; // overtaken by a newer one
        if (result == io_ok) {
            folder_ = found;
            // What is being listed belongs to the folder that has just been left. After a failure,
            // that folder stays open and its listing goes on.
            if (const auto listing = listing_.lock())
                listing->end();
        }
        (*wanted)(result, folder_.path);
    };
    // The port is held by its own shared pointer, so a disk thread that hangs may outlive this
    // object.
    const bool is_posted = disk_thread_t::run([find, finish, port = port_] {
        folder_t found;
        const io_result_t result = find(found);
        port->post([finish, result, found] { finish(result, found); });
    });
    // Posted and not called directly, so `then` doesn't run before the caller has got his `call`.
    if (!is_posted)
        port_->post([finish] { finish(io_file_busy, {}); });
    return call;
}

file_call_t local_files_t::make_folder(const string_t& name, on_result_t then) {
    const auto call = std::make_shared<on_result_t>(std::move(then));
    const file_answer_t<io_result_t> answer(port_, call);
    const auto make = [folder = folder_, name, answer] {
        fd_handle_t opened;
        // The name is checked first because mkdirat() ignores the folder's handle when it gets an
        // absolute path.
        io_result_t result = is_plain_name(name) ? open_folder(folder, opened) : io_invalid_parameter;
        if (result == io_ok && mkdirat(opened.fd(), name.c_str(), folder_mode) != 0)
            result = last_result();
        answer(result);
    };
    if (!disk_thread_t::run(make))
        answer(io_file_busy);
    return call;
}

file_call_t local_files_t::rename(const string_t& old_name, const string_t& new_name, on_result_t then) {
    const auto call = std::make_shared<on_result_t>(std::move(then));
    const file_answer_t<io_result_t> answer(port_, call);
    const auto move = [folder = folder_, old_name, new_name, answer] {
        fd_handle_t opened;
        // Both names must be plain, so a rename can't move anything to another folder. If one
        // isn't, the folder isn't even opened.
        const bool is_allowed = is_plain_name(old_name) && is_plain_name(new_name);
        io_result_t result = is_allowed ? open_folder(folder, opened) : io_invalid_parameter;
        if (result == io_ok)
            result = rename_in(opened.fd(), old_name.c_str(), new_name.c_str());
        answer(result);
    };
    if (!disk_thread_t::run(move))
        answer(io_file_busy);
    return call;
}

file_call_t local_files_t::measure(const array_t<string_t>& names, on_sum_t tell) {
    const auto call = std::make_shared<on_sum_t>(std::move(tell));
    const file_answer_t<const files_sum_t&> answer(port_, call);
    std::vector<std::string> plain;
    for (const string_t& name : names)
        plain.emplace_back(name.view());
    const auto walk = [folder = folder_, plain, answer] {
        files_sum_t sum;
        fd_handle_t opened;
        const io_result_t result = open_folder(folder, opened);
        uint64_t last_ms = monotonic_ms();
        if (result == io_ok) {
            walk_files(opened, plain, links_t::follow, [&](const peer::file_info_t& info, int) {
                ++(info.is_folder() ? sum.folders : sum.files);
                sum.bytes += info.size;
                // The clock is looked at only when an item comes, so there are at most some ten
                // partial sums a second, and none while the disk hangs.
                if (monotonic_ms() - last_ms >= part_pause_ms) {
                    last_ms = monotonic_ms();
                    answer(sum);
                }
                return answer.is_wanted();
            });
        }
        // This tells only whether the folder could be opened. The last sum is sent even if no
        // partial one was due.
        sum.result = result;
        answer(sum);
    };
    if (!disk_thread_t::run(walk))
        answer(files_sum_t{.result = io_file_busy});
    return call;
}

} // namespace app
