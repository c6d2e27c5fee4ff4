#include "channels/files/folder_reader.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <set>
#include <unordered_map>

#include "base/system/clocks.h"
#include "base/text/ascii.h"
#include "base/threads/disk_thread.h"

namespace app {

namespace {

constexpr size_t most_in_part = 1000;
constexpr uint64_t part_pause_ms = 100;
constexpr uint64_t news_pause_ms = 500; // a window needn't follow every file of a large copy

struct end_t {
    fd_handle_t signal{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
    std::atomic<bool> is_over = false;
};

class folder_reader_t {
public:
    folder_reader_t(folder_t folder, const string_t& pattern, callable_t<bool(const folder_news_t&)> tell,
                    std::shared_ptr<end_t> end)
        : folder_(std::move(folder)), filter_(pattern), tell_(std::move(tell)), end_(std::move(end)) {}

    void run() {
        fd_handle_t opened;
        io_result_t result = open_folder(folder_, opened);
        // Before the folder is read: so nothing is missed between the two.
        if (result == io_ok)
            inotify_add_watch(changes_.fd(),
                              ("/proc/self/fd/" + std::to_string(opened.fd())).c_str(),
                              IN_CREATE | IN_DELETE | IN_MODIFY | IN_CLOSE_WRITE | IN_MOVED_FROM |
                                  IN_MOVED_TO | IN_DELETE_SELF | IN_MOVE_SELF | IN_ONLYDIR);
        std::vector<std::string> names;
        if (result == io_ok)
            result = read_names(opened.fd(), names);
        folder_news_t news;
        news.result = io_async_operation;
        uint64_t last_ms = monotonic_ms();
        for (const std::string& name : names) {
            look(opened.fd(), name, news);
            if (news.added.size() < most_in_part && monotonic_ms() - last_ms < part_pause_ms)
                continue;
            last_ms = monotonic_ms();
            if (end_->is_over || !tell_(std::exchange(news, {.result = io_async_operation})))
                return;
        }
        news.result = result;
        opened.close(); // or no stick could be taken out while a window shows it
        if (tell_(news) && result == io_ok)
            follow();
    }

private:
    struct known_t {
        uint64_t size;
        bool is_folder;
    };

    // What has become of that name.
    void look(int opened, const std::string& name, folder_news_t& news) {
        peer::file_info_t info;
        const bool is_there = describe(opened, name, info) == io_ok && filter_.takes(info);
        const auto known = known_.find(name);
        if (is_there && known == known_.end()) {
            known_.emplace(name, known_t{info.size, info.is_folder()});
            news.added.push_back(std::move(info));
        } else if (is_there && known->second.is_folder != info.is_folder()) {
            news.removed.push_back(gone(name, known->second));
            known->second = {info.size, info.is_folder()};
            news.added.push_back(std::move(info));
        } else if (is_there && known->second.size != info.size) {
            known->second.size = info.size;
            news.changed.push_back(std::move(info));
        } else if (!is_there && known != known_.end()) {
            news.removed.push_back(gone(name, known->second));
            known_.erase(known);
        }
    }
    static peer::file_info_t gone(const std::string& name, const known_t& known) {
        peer::file_info_t info;
        info.path = name;
        info.kind = known.is_folder ? uint32_t{peer::file_info_t::folder} : 0;
        return info;
    }

    void follow() {
        std::set<std::string> names; // that have changed
        uint64_t next_ms = 0;
        pollfd polled[] = {{.fd = end_->signal.fd(), .events = POLLIN, .revents = 0},
                           {.fd = changes_.fd(), .events = POLLIN, .revents = 0}};
        for (;;) {
            const uint64_t now = monotonic_ms();
            const bool has_news = !names.empty() || has_lost_ || is_gone_;
            const int timeout = has_news ? static_cast<int>(next_ms > now ? next_ms - now : 0) : -1;
            if (poll(polled, 2, timeout) < 0 && errno != EINTR)
                return;
            if (end_->is_over)
                return;
            if (polled[1].revents)
                take_changes(names);
            if ((names.empty() && !has_lost_ && !is_gone_) || monotonic_ms() < next_ms)
                continue;
            next_ms = monotonic_ms() + news_pause_ms;
            if (!tell_changes(std::exchange(names, {})))
                return;
        }
    }

    void take_changes(std::set<std::string>& names) {
        alignas(inotify_event) char buffer[16384];
        ssize_t size = 0;
        while ((size = ::read(changes_.fd(), buffer, sizeof(buffer))) > 0) {
            for (ssize_t at = 0; at < size;) {
                const auto* const event = reinterpret_cast<const inotify_event*>(buffer + at);
                at += static_cast<ssize_t>(sizeof(inotify_event) + event->len);
                has_lost_ |= (event->mask & IN_Q_OVERFLOW) != 0;
                is_gone_ |= (event->mask & (IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT | IN_IGNORED)) != 0;
                if (event->len > 0)
                    names.emplace(event->name);
            }
        }
    }

    bool tell_changes(std::set<std::string> names) { // false when that was the last
        fd_handle_t opened;
        folder_news_t news;
        if (is_gone_ || open_folder(folder_, opened) != io_ok) { // and all that was in it
            for (const auto& [name, known] : known_) {
                news.removed.push_back(gone(name, known));
                if (news.removed.size() == most_in_part && !tell_(std::exchange(news, {})))
                    return false;
            }
            news.result = io_no_such_directory;
            tell_(news);
            return false;
        }
        if (std::exchange(has_lost_, false)) {
            std::vector<std::string> all;
            if (read_names(opened.fd(), all) == io_ok)
                names.insert(all.begin(), all.end());
            for (const auto& [name, known] : known_)
                names.insert(name);
        }
        for (const std::string& name : names)
            look(opened.fd(), name, news);
        const bool has_news = !news.added.empty() || !news.removed.empty() || !news.changed.empty();
        return !has_news || tell_(news);
    }

    const folder_t folder_;
    const name_filter_t filter_;
    const callable_t<bool(const folder_news_t&)> tell_;
    const std::shared_ptr<end_t> end_;
    const fd_handle_t changes_{inotify_init1(IN_CLOEXEC | IN_NONBLOCK)};
    std::unordered_map<std::string, known_t> known_; // as it was last told
    bool has_lost_ = false;                          // more has changed than the system remembers
    bool is_gone_ = false;
};

} // namespace

name_filter_t::name_filter_t(const string_t& pattern) {
    string_t lower = ascii_to_lower(pattern);
    lower.replace_char(',', ';');
    string_split(lower, patterns_, ';', false);
}

bool name_filter_t::takes(const peer::file_info_t& info) const {
    constexpr uint32_t longest = 4096; // no disk has such a name, and a window would lay out all of it
    if (info.path.length() > longest)
        return false;
    const string_t name = ascii_to_lower(info.name());
    return info.is_folder() || patterns_.is_empty() ||
           std::ranges::any_of(patterns_,
                               [&](const string_t& pattern) { return name.wildcard_match(pattern); });
}

file_call_t read_folder(const folder_t& folder, const string_t& pattern,
                        callable_t<bool(const folder_news_t&)> tell) {
    const auto end = std::make_shared<end_t>();
    const bool is_posted = disk_thread_t::run(
        [folder, pattern, tell, end] { folder_reader_t(folder, pattern, tell, end).run(); });
    if (!is_posted)
        return nullptr;
    return {end.get(), [end](const void*) {
                end->is_over = true;
                eventfd_write(end->signal.fd(), 1);
            }};
}

} // namespace app
