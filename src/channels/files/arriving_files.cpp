#include "channels/files/arriving_files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "base/bytes/xxh32.h"
#include "base/files/file.h"
#include "base/system/dates.h"
#include "base/text/format.h"
#include "base/text/utf8.h"

namespace app {

namespace {

constexpr uint32_t usual_file_mode = 0644;
constexpr uint32_t usual_folder_mode = 0755;
constexpr uint32_t all_rights = 0777; // never set-user-ID
constexpr uint32_t own_rights = 0700; // without which nothing can be put into a folder
constexpr char_view_t part_end = ".part";

// The same for each try. Long names are cut, so the hash tells them apart.
std::string part_name(char_view_t name) {
    constexpr size_t longest = 200; // of the 255 bytes that a name may have
    return string_format(".%S.%08x%S", utf8_cut(name, longest), xxh32(bytes_of(name), 0), part_end).c_str();
}

bool set_times(int fd, uint64_t atime, uint64_t mtime) {
    const auto time = [](uint64_t us) {
        return us ? us_to_timespec(us) : timespec{.tv_sec = 0, .tv_nsec = UTIME_OMIT};
    };
    const timespec times[] = {time(atime), time(mtime)};
    return futimens(fd, times) == 0;
}

io_result_t replace_in(int folder, const std::string& from, const std::string& to) {
    if (renameat(folder, from.c_str(), folder, to.c_str()) == 0)
        return io_ok;
    return errno == EISDIR ? io_already_exists : last_result();
}

// The folders that are made just now, by all copies of this process. Often several fill the same one: a copy
// whose line has broken goes on for a while, and its user has already begun the next.
class folders_in_work_t {
public:
    struct target_t { // what such a folder gets in the end
        uint64_t atime, mtime;
        uint32_t mode;
    };

    // False where nobody makes it, unless there is a target.
    bool join(uint64_t device, uint64_t inode, const std::optional<target_t>& target = {}) {
        const std::lock_guard guard(mutex_);
        auto found = folders_.find({device, inode});
        if (found == folders_.end() && target)
            found = folders_.try_emplace({device, inode}, work_t{.target = *target}).first;
        if (found == folders_.end())
            return false;
        ++found->second.copies;
        return true;
    }
    // While others go on, they keep the right to do so.
    target_t leave(uint64_t device, uint64_t inode) {
        const std::lock_guard guard(mutex_);
        const auto found = folders_.find({device, inode});
        target_t target = found->second.target;
        if (--found->second.copies == 0)
            folders_.erase(found);
        else
            target.mode |= own_rights;
        return target;
    }

private:
    struct work_t {
        target_t target;
        uint32_t copies = 0;
    };
    std::mutex mutex_;
    std::map<std::pair<uint64_t, uint64_t>, work_t> folders_; // by device and inode
};

folders_in_work_t& folders_in_work() {
    static folders_in_work_t folders;
    return folders;
}

} // namespace

bool is_arriving_file(char_view_t name) {
    return name.starts_with('.') && name.ends_with(part_end);
}

// --- Folders

io_result_t arriving_files_t::parent_of(char_view_t path, fd_handle_t& parent) const {
    const size_t slash = path.rfind('/');
    const bool is_allowed =
        is_plain_path(path) && (slash == path.npos || folders_.contains(std::string(path.substr(0, slash))));
    return is_allowed ? open_parent(base_.fd(), path, links_t::refuse, parent) : io_invalid_path;
}

uint64_t arriving_files_t::memory_of(const peer::file_info_t& folder) {
    constexpr uint64_t in_work = 100; // for all copies
    return sizeof(made_t) + in_work + 2 * uint64_t{folder.path.length()};
}

io_result_t arriving_files_t::find(char_view_t path, peer::file_info_t& info) const {
    fd_handle_t parent;
    if (const io_result_t result = parent_of(path, parent); result != io_ok)
        return result;
    struct stat status = {};
    if (fstatat(parent.fd(), std::string(last_name(path)).c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return last_result();
    info = describe(status, path);
    return io_ok;
}

io_result_t arriving_files_t::make_folder(const peer::file_info_t& source) {
    fd_handle_t parent;
    if (const io_result_t result = parent_of(source.path, parent); result != io_ok)
        return result;
    if (!memory_.take(memory_of(source)))
        return io_internal_error;
    const std::string name(last_name(source.path));
    const uint32_t mode = source.mode().value_or(usual_folder_mode) & all_rights;
    if (mkdirat(parent.fd(), name.c_str(), mode | own_rights) != 0)
        return last_result();
    struct stat status = {};
    if (fstatat(parent.fd(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0)
        fill(source, status, mode | (status.st_mode & S_ISGID)); // a team's folder hands on its group
    folders_.emplace(source.path.view());
    return io_ok;
}

void arriving_files_t::fill(const peer::file_info_t& source, const struct stat& status, uint32_t mode) {
    folders_in_work().join(
        status.st_dev, status.st_ino, {{.atime = source.atime, .mtime = source.mtime, .mode = mode}});
    made_.push_back({source.path, status.st_dev, status.st_ino});
}

io_result_t arriving_files_t::enter_folder(const peer::file_info_t& source) {
    fd_handle_t parent;
    if (const io_result_t result = parent_of(source.path, parent); result != io_ok)
        return result;
    struct stat status = {};
    if (fstatat(parent.fd(), std::string(last_name(source.path)).c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return last_result();
    if (!S_ISDIR(status.st_mode))
        return io_already_exists;
    if (!memory_.take(memory_of(source)))
        return io_internal_error;
    if (folders_in_work().join(status.st_dev, status.st_ino))
        made_.push_back({source.path, status.st_dev, status.st_ino});
    else if (status.st_uid == geteuid() && describe(status, source.path).mtime == source.mtime)
        reopen_folder(source, parent, status);
    folders_.emplace(source.path.view());
    return io_ok;
}

// An earlier try has finished it: by its mode, perhaps nothing more can be put into it.
void arriving_files_t::reopen_folder(const peer::file_info_t& source, const fd_handle_t& parent,
                                     const struct stat& status) {
    const uint32_t mode = status.st_mode & (all_rights | S_ISGID | S_ISVTX);
    fd_handle_t opened;
    if ((mode & own_rights) != own_rights &&
        (open_below(parent.fd(), last_name(source.path), links_t::refuse, opened) != io_ok ||
         chmod(("/proc/self/fd/" + std::to_string(opened.fd())).c_str(), mode | own_rights) != 0))
        return;
    fill(source, status, mode);
}

void arriving_files_t::finish() {
    for (auto folder = made_.rbegin(); folder != made_.rend(); ++folder) {
        const auto target = folders_in_work().leave(folder->device, folder->inode);
        fd_handle_t way, opened;
        struct stat status = {};
        if (open_below(base_.fd(), folder->path, links_t::refuse, way) == io_ok)
            opened.reset(openat(way.fd(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!opened.is_valid() || fstat(opened.fd(), &status) != 0 || status.st_dev != folder->device ||
            status.st_ino != folder->inode)
            continue; // somebody has moved it, and it is his now
        if (!set_times(opened.fd(), target.atime, target.mtime) || fchmod(opened.fd(), target.mode) != 0)
            log_write_l5(log_, "can't give a folder its times and mode: %S", io_result_name(last_result()));
    }
    made_.clear();
}

// --- One file

uint64_t arriving_file_t::kept() const {
    fd_handle_t parent;
    struct stat status = {};
    const bool is_there =
        files_.parent_of(source_.path, parent) == io_ok &&
        fstatat(parent.fd(), part_name(last_name(source_.path)).c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
    return is_there && S_ISREG(status.st_mode) && status.st_uid == geteuid()
               ? static_cast<uint64_t>(status.st_size)
               : 0;
}

io_result_t arriving_file_t::open() {
    if (const io_result_t result = files_.parent_of(source_.path, parent_); result != io_ok)
        return result;
    const std::string name = part_name(last_name(source_.path));
    constexpr int flags = O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    file_.reset(openat(parent_.fd(), name.c_str(), flags, 0600));
    // In a folder that others may write to, it can be anything.
    struct stat status = {};
    const bool is_own = file_.is_valid() && fstat(file_.fd(), &status) == 0 && S_ISREG(status.st_mode) &&
                        status.st_uid == geteuid() && status.st_nlink == 1;
    if (!is_own) {
        unlinkat(parent_.fd(), name.c_str(), 0);
        file_.reset(openat(parent_.fd(), name.c_str(), flags | O_EXCL, 0600));
        if (!file_.is_valid() || fstat(file_.fd(), &status) != 0)
            return last_result();
    }
    // Whoever had it may just have finished: then it is no longer the one that has this name.
    if ((flock(file_.fd(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) || !has_own_name()) {
        file_.close();
        return io_file_busy;
    }
    size_ = static_cast<uint64_t>(status.st_size);
    return io_ok;
}

io_result_t arriving_file_t::open_old() {
    if (const io_result_t result = files_.parent_of(source_.path, parent_); result != io_ok)
        return result;
    constexpr int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    file_.reset(openat(parent_.fd(), std::string(last_name(source_.path)).c_str(), flags));
    is_old_ = file_.is_valid();
    return is_old_ ? io_ok : last_result();
}

bool arriving_file_t::has_own_name() const {
    struct stat own = {}, found = {};
    return fstat(file_.fd(), &own) == 0 &&
           fstatat(parent_.fd(), part_name(last_name(source_.path)).c_str(), &found, AT_SYMLINK_NOFOLLOW) ==
               0 &&
           own.st_ino == found.st_ino && own.st_dev == found.st_dev;
}

io_result_t arriving_file_t::read(uint64_t offset, std::span<uint8_t> bytes) const {
    while (!bytes.empty()) {
        const ssize_t count = pread(file_.fd(), bytes.data(), bytes.size(), static_cast<off_t>(offset));
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return count < 0 ? last_result() : io_end_of_file;
        offset += static_cast<uint64_t>(count);
        bytes = bytes.subspan(static_cast<size_t>(count));
    }
    return io_ok;
}

io_result_t arriving_file_t::write(std::span<const uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t count = pwrite(file_.fd(), bytes.data(), bytes.size(), static_cast<off_t>(size_));
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return last_result();
        size_ += static_cast<uint64_t>(count);
        bytes = bytes.subspan(static_cast<size_t>(count));
    }
    return io_ok;
}

io_result_t arriving_file_t::cut(uint64_t size) {
    if (size >= size_)
        return io_ok;
    if (ftruncate(file_.fd(), static_cast<off_t>(size)) != 0)
        return last_result();
    size_ = size;
    return io_ok;
}

io_result_t arriving_file_t::finish(bool replaces) {
    const uint32_t mode = source_.mode().value_or(usual_file_mode) & all_rights;
    // A stick that knows no modes refuses them, and what the desktop has mounted of a network says ENOTSUP.
    if (fchmod(file_.fd(), mode) != 0 && errno != EPERM && errno != ENOTSUP && errno != ENOSYS)
        return last_result();
    set_times(file_.fd(), source_.atime, source_.mtime);
    if (is_old_)
        return io_ok;
    if (::close(dup(file_.fd())) != 0) // where some disks tell that they are full
        return last_result();
    if (!has_own_name())
        return io_file_busy; // somebody has taken it away
    const std::string name(last_name(source_.path));
    const io_result_t result = (replaces ? replace_in : rename_in)(parent_.fd(), part_name(name), name);
    if (result == io_ok)
        file_.close(); // only now, since that unlocks it
    return result;
}

void arriving_file_t::discard() {
    if (file_.is_valid() && has_own_name()) // which an old one never has
        unlinkat(parent_.fd(), part_name(last_name(source_.path)).c_str(), 0);
    file_.close();
    is_old_ = false;
}

} // namespace app
