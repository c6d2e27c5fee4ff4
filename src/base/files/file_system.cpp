#include "base/files/file_system.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <memory>
#include <optional>

#include "base/errors/exception.h"

namespace base {

namespace {

std::optional<struct stat> status(const string_t& path) {
    struct stat found;
    return stat(path.c_str(), &found) == 0 ? std::optional(found) : std::nullopt;
}

using dir_stream_t = std::unique_ptr<DIR, int (*)(DIR*)>;

dir_stream_t open_dir(int parent, const char* name, int flags) {
    return {fdopendir(openat(parent, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags)), closedir};
}

string_array_t names_in(DIR* directory) {
    string_array_t names;
    while (const dirent* const entry = readdir(directory))
        names.push(entry->d_name);
    return names;
}

// Goes down by descriptors: nobody can turn a directory into a link between the look and the step.
void remove_entry(int parent, const char* name, bool keep_directories) {
    if (unlinkat(parent, name, 0) == 0)
        return;
    const dir_stream_t directory = open_dir(parent, name, O_NOFOLLOW);
    if (!directory)
        return;
    for (const string_t& entry : names_in(directory.get())) {
        if (entry != "." && entry != "..")
            remove_entry(dirfd(directory.get()), entry.c_str(), keep_directories);
    }
    if (!keep_directories)
        unlinkat(parent, name, AT_REMOVEDIR);
}

void remove_tree(char_view_t path, bool keep_directories) {
    // A slash at the end would lead through a link.
    const string_t name = path.substr(0, path.find_last_not_of('/') + 1);
    remove_entry(AT_FDCWD, name.c_str(), keep_directories);
}

} // namespace

bool path_exists(const string_t& path) {
    return access(path.c_str(), F_OK) == 0;
}

bool path_is_dir(const string_t& path) {
    const auto found = status(path);
    return found && S_ISDIR(found->st_mode);
}

bool path_is_rw_for_user(const string_t& path) {
    const auto found = status(path);
    if (!found)
        return false;
    const auto allows = [&](mode_t bits) { return (found->st_mode & bits) == bits; };
    return (allows(0600) && found->st_uid == getuid()) || (allows(0060) && found->st_gid == getgid()) ||
           allows(0006);
}

int64_t file_mtime_us(const string_t& path) {
    const auto found = status(path);
    return found ? found->st_mtim.tv_sec * 1'000'000 + found->st_mtim.tv_nsec / 1000 : 0;
}

bool make_dir(const string_t& path) {
    return mkdir(path.c_str(), 0700) == 0 || (errno == EEXIST && path_is_dir(path));
}

void make_dir_or_throw(const string_t& path) {
    if (!make_dir(path))
        throw unix_exception_t(errno);
}

bool make_dirs_recursive(const string_t& path) {
    if (path_is_dir(path))
        return true;
    size_t slash = path.view().find('/', 1);
    if (path.length() >= PATH_MAX || slash == char_view_t::npos || !path_is_dir(path.view().substr(0, slash)))
        return false;
    // One after the other: a peer may send thousands of levels, and a fiber's stack is small.
    while ((slash = path.view().find('/', slash + 1)) != char_view_t::npos) {
        if (!make_dir(path.view().substr(0, slash)))
            return false;
    }
    return make_dir(path);
}

fs_error_t file_remove(const string_t& path) {
    return unlink(path.c_str()) == 0 ? io_ok : errno_to_io_result(errno);
}

string_array_t dir_list(const string_t& path) {
    const dir_stream_t directory = open_dir(AT_FDCWD, path.c_str(), 0);
    return directory ? names_in(directory.get()) : string_array_t();
}

void path_remove_tree(const string_t& path) {
    remove_tree(path, true);
}

void path_remove_dir_tree(const string_t& path) {
    if (path_is_dir(path))
        remove_tree(path, false);
}

} // namespace base
