#include "base/files/file_system.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>

#include "base/errors/exception.h"
#include "base/files/file.h"
#include "base/files/paths.h"
#include "base/text/format.h"
#include "base/threads/waitable.h"

namespace base {

namespace {

std::optional<struct stat> status(const string_t& path) {
    struct stat found;
    return stat(path.c_str(), &found) == 0 ? std::optional(found) : std::nullopt;
}

fs_error_t outcome(int result) {
    return result == 0 ? io_ok : errno_to_io_result(errno);
}

using dir_stream_t = std::unique_ptr<DIR, int (*)(DIR*)>;

dir_stream_t open_dir(int parent, const char* name, int flags) {
    return {fdopendir(openat(parent, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC | flags)), closedir};
}

string_list_t names_in(DIR* directory) {
    string_list_t names;
    while (const dirent* const entry = readdir(directory))
        names.append(entry->d_name);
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

bool path_is_regular_file(const string_t& path) {
    const auto found = status(path);
    return found && S_ISREG(found->st_mode);
}

bool is_existing_file(const string_t& path) {
    const auto found = status(path);
    return found && !S_ISDIR(found->st_mode);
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

string_t path_parent(const string_t& path) {
    const std::unique_ptr<char, void (*)(void*)> parent(realpath((path + "/..").c_str(), nullptr), free);
    return parent ? parent.get() : "/";
}

bool dir_supports_fifo(const string_t& directory) {
    const string_t probe = directory + "/kl_fifo_test";
    const bool is_made = mkfifo(probe.c_str(), 0777) == 0 || errno == EEXIST; // another process's probe
    unlink(probe.c_str());
    return is_made;
}

bool make_dir(const string_t& path) {
    return mkdir(path.c_str(), 0700) == 0 || (errno == EEXIST && path_is_dir(path));
}

void make_dir_or_throw(const string_t& path) {
    if (!make_dir(path))
        throw unix_exception_t(errno);
}

bool make_dirs(const string_t& base, char_view_t sub, char_view_t name) {
    if (sub.empty())
        return true;
    return make_dir(path_join(base, sub)) && (name.empty() || make_dir(path_join(base, sub, name)));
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

fs_error_t path_rename(const string_t& source, const string_t& target) {
    const int result = renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), RENAME_NOREPLACE);
    if (result == 0 || errno != EINVAL)
        return outcome(result);
    // A file system that can't do it in one step.
    return path_exists(target) ? io_already_exists : outcome(rename(source.c_str(), target.c_str()));
}

fs_error_t file_copy(const string_t& source, const string_t& target, bool no_overwrite) {
    const fd_handle_t from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat source_state, target_state;
    if (!from.is_valid() || fstat(from.fd(), &source_state) != 0)
        return errno_to_io_result(errno);
    if (S_ISDIR(source_state.st_mode))
        return errno_to_io_result(EISDIR);
    if (source == target)
        return io_ok;
    fd_handle_t to(open(target.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | (no_overwrite ? O_EXCL : 0), 0644));
    if (!to.is_valid() || fstat(to.fd(), &target_state) != 0)
        return errno_to_io_result(errno);

    // Emptied only now: the two may be one file under two names.
    if (source_state.st_dev == target_state.st_dev && source_state.st_ino == target_state.st_ino)
        return io_ok;
    if (ftruncate(to.fd(), 0) != 0 && S_ISREG(target_state.st_mode))
        return errno_to_io_result(errno);

    std::array<uint8_t, 65536> block;
    size_t count = block.size();
    while (count == block.size()) {
        count = read_fully(from.fd(), block);
        if (count < block.size() && errno != 0)
            return errno_to_io_result(errno);
        if (write_fully(to.fd(), {block.data(), count}) < count)
            return errno_to_io_result(errno);
    }
    return outcome(close(to.release()));
}

fs_error_t file_create_new(const string_t& path) {
    const fd_handle_t file(open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0755));
    return file.is_valid() ? io_ok : errno_to_io_result(errno);
}

fs_error_t file_remove(const string_t& path) {
    return outcome(unlink(path.c_str()));
}

fs_error_t dir_remove(const string_t& path) {
    return outcome(rmdir(path.c_str()));
}

string_list_t dir_list(const string_t& path) {
    const dir_stream_t directory = open_dir(AT_FDCWD, path.c_str(), 0);
    return directory ? names_in(directory.get()) : string_list_t();
}

void path_remove_tree(const string_t& path) {
    remove_tree(path, true);
}

void path_remove_dir_tree(const string_t& path) {
    if (path_is_dir(path))
        remove_tree(path, false);
}

string_t unique_numbered_path(const string_t& directory, const string_t& name_format) {
    const string_t expanded = shell_expand_words(directory);
    string_t path;
    for (uint32_t i = 0; i < 999'999; ++i) {
        path = path_join(expanded, string_format(runtime_format(name_format), i));
        if (!path_exists(path))
            break;
    }
    return path;
}

} // namespace base
