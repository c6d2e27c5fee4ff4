#include "base/files/dir_watch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <climits>

namespace base {

dir_watch_t::dir_watch_t() : inotify_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {
    if (!inotify_.is_valid())
        log_write_l4(log_, "directories can't be watched (%i)", errno);
}

bool dir_watch_t::set_path(string_t path) {
    clear();
    watch_ = inotify_add_watch(
        inotify_.fd(), path.c_str(), IN_MODIFY | IN_MOVED_FROM | IN_MOVED_TO | IN_CREATE | IN_DELETE);
    if (watch_ >= 0)
        path_.swap(path);
    return watch_ >= 0;
}

void dir_watch_t::clear() {
    if (watch_ >= 0)
        inotify_rm_watch(inotify_.fd(), watch_);
    while (drain() > 0) { // the next directory starts without this one's notices
    }
    watch_ = -1;
    path_.clear();
}

int64_t dir_watch_t::drain() {
    alignas(inotify_event) std::array<char, sizeof(inotify_event) + NAME_MAX + 1> notices;
    return watch_ < 0 ? -1 : read(inotify_.fd(), notices.data(), notices.size());
}

} // namespace base
