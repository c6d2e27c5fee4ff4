#include "base/files/file_update.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

#include "base/files/file.h"
#include "base/files/file_lock_guard.h"

namespace base {

namespace {

// The new file takes the old one's place as a whole, with all of its bytes on the disk.
bool replace(const string_t& path, const struct stat& old, uint32_t mode, char_view_t text) {
    const string_t fresh_path = path + ".new";
    unlink(fresh_path.c_str()); // of somebody who died here
    const fd_handle_t fresh(
        open(fresh_path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, mode));
    if (!fresh.is_valid())
        return false;

    const std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    const bool is_root = geteuid() == 0;
    if ((is_root && fchown(fresh.fd(), old.st_uid, old.st_gid) != 0) || fchmod(fresh.fd(), mode) != 0 ||
        write_fully(fresh.fd(), bytes) < bytes.size() || fsync(fresh.fd()) != 0 ||
        rename(fresh_path.c_str(), path.c_str()) != 0) {
        const int error = errno;
        unlink(fresh_path.c_str());
        errno = error;
        return false;
    }
    const string_t directory = path.view().substr(0, path.view().rfind('/') + 1);
    fsync(fd_handle_t(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).fd());
    return true;
}

} // namespace

fs_error_t file_update(const string_t& path, uint32_t mode,
                       const callable_t<string_t(const string_t&)>& change) {
    for (;;) {
        const fd_handle_t file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, mode));
        if (!file.is_valid())
            return errno_to_io_result(errno);
        const file_lock_guard_t lock(file.fd());

        // Whoever had the lock before may have put a new file in the place of this one.
        struct stat locked, named;
        const std::unique_ptr<char, void (*)(void*)> real_path(realpath(path.c_str(), nullptr), free);
        if (!real_path || stat(real_path.get(), &named) != 0 || fstat(file.fd(), &locked) != 0) {
            if (errno == ENOENT)
                continue;
            return errno_to_io_result(errno);
        }
        if (locked.st_dev != named.st_dev || locked.st_ino != named.st_ino)
            continue;
        if (!S_ISREG(locked.st_mode)) // a device must not be replaced by a file
            return io_access_denied;

        std::string text(locked.st_size, '\0');
        const size_t size = read_fully(file.fd(), {reinterpret_cast<uint8_t*>(text.data()), text.size()});
        if (size < text.size() && errno != 0)
            return errno_to_io_result(errno);
        text.resize(size);
        return replace(real_path.get(), locked, mode, change(text)) ? io_ok : errno_to_io_result(errno);
    }
}

} // namespace base
