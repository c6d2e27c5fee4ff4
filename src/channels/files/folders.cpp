#include "channels/files/folders.h"

#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <memory>

#include "base/names.h"

namespace app {

namespace {

constexpr int way = O_PATH | O_DIRECTORY | O_CLOEXEC;

uint64_t to_us(const timespec& time) {
    return time.tv_sec < 0
               ? 0
               : static_cast<uint64_t>(time.tv_sec) * 1000000 + static_cast<uint64_t>(time.tv_nsec) / 1000;
}

} // namespace

io_result_t last_result() {
    // The last of these: a disk that takes only UTF-8 has no place for that one name.
    return errno == EISDIR || errno == ELOOP || errno == EILSEQ ? io_invalid_path
           : errno == ENOSPC || errno == EDQUOT                 ? io_disk_full
                                                                : errno_to_io_result(errno);
}

bool is_plain_name(char_view_t name) {
    constexpr char_view_t separators("/\\\0", 3);
    constexpr size_t longest = 1020; // 255 characters
    return !name.empty() && name.size() <= longest && name != "." && name != ".." &&
           name.find_first_of(separators) == name.npos;
}

bool is_plain_path(char_view_t path) {
    for (;;) {
        const size_t slash = path.find('/');
        if (!is_plain_name(path.substr(0, slash)))
            return false;
        if (slash == path.npos)
            return true;
        path.remove_prefix(slash + 1);
    }
}

char_view_t last_name(char_view_t path) {
    return path.substr(path.rfind('/') + 1); // npos + 1 is 0
}

// A network's folder may be mounted only when it is opened: stat() would tell the empty one below it.
io_result_t find_folder(const string_t& path, folder_t& folder) {
    fd_handle_t opened;
    if (const io_result_t result = open_folder({.path = path}, opened); result != io_ok)
        return result;
    struct stat status = {};
    if (fstat(opened.fd(), &status) != 0)
        return last_result();
    folder = {path, status.st_dev, status.st_ino};
    return io_ok;
}

io_result_t open_folder(const folder_t& folder, fd_handle_t& opened) {
    opened.reset(open(folder.path.c_str(), way));
    struct stat status = {};
    if (!opened.is_valid() || fstat(opened.fd(), &status) != 0)
        return errno == ENOENT ? io_no_such_directory : last_result();
    const bool is_same =
        folder.inode == 0 || (status.st_dev == folder.device && status.st_ino == folder.inode);
    return is_same ? io_ok : io_no_such_directory;
}

io_result_t open_below(int base, char_view_t path, links_t links, fd_handle_t& folder) {
    const int flags = way | (links == links_t::refuse ? O_NOFOLLOW : 0);
    folder.reset(openat(base, ".", way));
    while (folder.is_valid() && !path.empty()) {
        const size_t slash = std::min(path.find('/'), path.size());
        const std::string name(path.substr(0, slash));
        path.remove_prefix(std::min(slash + 1, path.size()));
        fd_handle_t next(openat(folder.fd(), name.c_str(), flags));
        const int error = errno;
        folder = std::move(next); // which closes the last one
        errno = error;
    }
    return folder.is_valid() ? io_ok : last_result();
}

io_result_t open_parent(int base, char_view_t path, links_t links, fd_handle_t& parent) {
    const size_t slash = path.rfind('/');
    return open_below(base, slash == path.npos ? char_view_t() : path.substr(0, slash), links, parent);
}

peer::file_info_t describe(const struct stat& status, char_view_t path) {
    using info_t = peer::file_info_t;
    static constexpr struct {
        mode_t type;
        uint32_t kind;
    } kinds[] = {{S_IFDIR, info_t::folder},
                 {S_IFLNK, info_t::link},
                 {S_IFBLK, info_t::block_device},
                 {S_IFCHR, info_t::character_device},
                 {S_IFIFO, info_t::fifo},
                 {S_IFSOCK, info_t::socket}};
    info_t info;
    info.path = path;
    for (const auto& [type, kind] : kinds) {
        if ((status.st_mode & S_IFMT) == type)
            info.kind = kind;
    }
    const bool can_read = (status.st_uid == getuid() && status.st_mode & S_IRUSR) ||
                          (status.st_gid == getgid() && status.st_mode & S_IRGRP) || status.st_mode & S_IROTH;
    if (!can_read)
        info.kind |= info_t::unreadable;
    if (last_name(path).starts_with('.'))
        info.kind |= info_t::hidden;
    info.set_mode(status.st_mode & 07777);
    info.ctime = to_us(status.st_ctim);
    info.atime = to_us(status.st_atim);
    info.mtime = to_us(status.st_mtim);
    info.present = info_t::basic | info_t::has_ctime | info_t::has_atime | info_t::has_mtime;
    if (S_ISREG(status.st_mode)) {
        info.size = static_cast<uint64_t>(status.st_size);
        info.present |= info_t::has_size;
    }
    return info;
}

io_result_t describe(int folder, const std::string& name, peer::file_info_t& info) {
    struct stat status = {};
    // A link that leads nowhere is there, too.
    if (fstatat(folder, name.c_str(), &status, 0) != 0 &&
        fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return last_result();
    info = describe(status, name);
    return io_ok;
}

io_result_t rename_in(int folder, const std::string& from, const std::string& to) {
    if (renameat2(folder, from.c_str(), folder, to.c_str(), RENAME_NOREPLACE) == 0)
        return io_ok;
    if (errno != EINVAL)
        return last_result();
    // A file system that can't do it in one step. Where it has hard links, nothing can come in between.
    if (linkat(folder, from.c_str(), folder, to.c_str(), 0) == 0)
        return unlinkat(folder, from.c_str(), 0) == 0 ? io_ok : last_result();
    if (errno == EEXIST || faccessat(folder, to.c_str(), F_OK, AT_SYMLINK_NOFOLLOW) == 0)
        return io_already_exists;
    return renameat(folder, from.c_str(), folder, to.c_str()) == 0 ? io_ok : last_result();
}

io_result_t read_names(int folder, std::vector<std::string>& names) {
    fd_handle_t readable(openat(folder, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const std::unique_ptr<DIR, int (*)(DIR*)> stream(readable.is_valid() ? fdopendir(readable.fd()) : nullptr,
                                                     closedir);
    if (!stream)
        return last_result();
    readable.release();
    for (;;) {
        errno = 0;
        const dirent* const entry = readdir(stream.get());
        if (!entry)
            return errno ? last_result() : io_ok;
        const char_view_t name = entry->d_name;
        if (name != "." && name != "..")
            names.emplace_back(name);
    }
}

} // namespace app
