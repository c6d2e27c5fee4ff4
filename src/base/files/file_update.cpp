#include "base/files/file_update.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>

#include "base/files/file.h"
#include "base/files/owner_rights.h"
#include "base/system/clocks.h"

namespace base {

namespace {

constexpr off_t max_text_size =
    16 << 20; // no settings are larger, and a user's file must not fill the memory
constexpr uint32_t foreign_lock_ms = 1000;
constexpr int most_tries = 10; // against somebody who writes all the time

struct text_file_t {
    string_t text;
    struct stat state;
};

fs_error_t read_text_file(const string_t& path, text_file_t& out) {
    const fd_handle_t file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)); // a fifo would block
    if (!file.is_valid() || fstat(file.fd(), &out.state) != 0)
        return errno_to_io_result(errno);
    if (!S_ISREG(out.state.st_mode)) // a device must not be replaced by a file
        return io_access_denied;
    if (out.state.st_size > max_text_size)
        return errno_to_io_result(EFBIG);
    std::string text(out.state.st_size, '\0');
    const size_t size = read_fully(file.fd(), {reinterpret_cast<uint8_t*>(text.data()), text.size()});
    if (size < text.size() && errno != 0)
        return errno_to_io_result(errno);
    text.resize(size);
    out.text = std::move(text);
    return io_ok;
}

// Scripts and editors take no lock.
bool has_changed(const string_t& path, const struct stat& old) {
    struct stat now;
    const bool is_same = stat(path.c_str(), &now) == 0 && now.st_size == old.st_size &&
                         now.st_mtim.tv_sec == old.st_mtim.tv_sec &&
                         now.st_mtim.tv_nsec == old.st_mtim.tv_nsec;
    if (!is_same)
        errno = EAGAIN;
    return !is_same;
}

// In a container, the file may be mounted there by itself: then it can't be replaced, but written.
bool take_place(const string_t& fresh_path, const string_t& path, std::span<const uint8_t> bytes) {
    if (rename(fresh_path.c_str(), path.c_str()) == 0)
        return true;
    if (errno != EBUSY)
        return false;
    const fd_handle_t file(open(path.c_str(), O_WRONLY | O_NOFOLLOW | O_CLOEXEC));
    if (!file.is_valid() || write_fully(file.fd(), bytes) < bytes.size() ||
        ftruncate(file.fd(), static_cast<off_t>(bytes.size())) != 0 || fsync(file.fd()) != 0)
        return false;
    unlink(fresh_path.c_str());
    return true;
}

// The new file takes the old one's place as a whole, with all of its bytes on the disk. What has changed
// meanwhile stays, and the error is EAGAIN, unless the new one must come.
bool replace(const string_t& path, const struct stat& old, bool gives_owner, uint32_t mode, char_view_t text,
             bool must) {
    const string_t fresh_path = path + ".new";
    unlink(fresh_path.c_str()); // of somebody who died here
    const fd_handle_t fresh(
        open(fresh_path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, mode));
    if (!fresh.is_valid())
        return false;

    const std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
    if ((gives_owner && fchown(fresh.fd(), old.st_uid, old.st_gid) != 0) || fchmod(fresh.fd(), mode) != 0 ||
        write_fully(fresh.fd(), bytes) < bytes.size() || fsync(fresh.fd()) != 0 ||
        (!must && has_changed(path, old)) || !take_place(fresh_path, path, bytes)) {
        const int error = errno;
        unlink(fresh_path.c_str());
        errno = error;
        return false;
    }
    const string_t directory = path.view().substr(0, path.view().rfind('/') + 1);
    fsync(fd_handle_t(open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)).fd());
    return true;
}

// Another user may never let go of a lock.
bool wait_for_lock(int fd) {
    struct stat state;
    if (fstat(fd, &state) != 0)
        return false;
    if (state.st_uid == geteuid())
        return TEMP_FAILURE_RETRY(flock(fd, LOCK_EX)) == 0;
    for (const uint64_t end = monotonic_ms() + foreign_lock_ms; flock(fd, LOCK_EX | LOCK_NB) != 0;) {
        if ((errno != EWOULDBLOCK && errno != EINTR) || monotonic_ms() >= end)
            return false;
        sleep_ms(5);
    }
    return true;
}

} // namespace

fs_error_t file_read_text(const string_t& path, string_t& text) {
    const owner_rights_t rights(path);
    text_file_t file;
    const fs_error_t error = read_text_file(path, file);
    text = std::move(file.text);
    return error;
}

fs_error_t file_update(const string_t& path, uint32_t mode,
                       const callable_t<string_t(const string_t&)>& change) {
    const owner_rights_t rights(path);
    if (!fd_handle_t(open(path.c_str(), O_RDONLY | O_CREAT | O_NONBLOCK | O_CLOEXEC, mode)).is_valid())
        return errno_to_io_result(errno);
    const std::unique_ptr<char, void (*)(void*)> found(realpath(path.c_str(), nullptr), free);
    if (!found)
        return errno_to_io_result(errno);
    const string_t real_path = found.get();
    struct stat named;
    if (stat(real_path.c_str(), &named) != 0 || !S_ISREG(named.st_mode))
        return io_access_denied; // before a lock is left beside a device

    const fd_handle_t lock_file(
        open((real_path + ".lock").c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600));
    if (!lock_file.is_valid() || !wait_for_lock(lock_file.fd()))
        return errno_to_io_result(errno);

    const bool is_root = geteuid() == 0 && !rights.are_borrowed();
    for (int tries = 1;; ++tries) {
        text_file_t file;
        if (const fs_error_t error = read_text_file(real_path, file); error != io_ok)
            return error;
        const string_t text = change(file.text);
        if (text.length() > max_text_size) // it could never be read again, nor changed
            return errno_to_io_result(EFBIG);
        const bool is_same = text == file.text && (file.state.st_mode & 07777) == mode;
        const bool is_last = tries == most_tries;
        if (is_same || replace(real_path, file.state, is_root, mode, text, is_last))
            return io_ok;
        if (errno != EAGAIN || is_last)
            return errno_to_io_result(errno);
    }
}

} // namespace base
