#include "base/files/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstring>

#include "base/errors/exception.h"

namespace base {

namespace {

template <class Bytes, class Call>
size_t go_on(Bytes bytes, Call call) {
    size_t done = 0;
    while (done < bytes.size()) {
        const ssize_t count = call(bytes.subspan(done));
        if (count < 0 && errno == EINTR)
            continue;
        if (count == 0)
            errno = 0;
        if (count <= 0)
            break;
        done += count;
    }
    return done;
}

} // namespace

bool file_t::open(string_t path, file_access_t access, file_creation_t creation, uint32_t mode) {
    close();
    const int flags = O_CLOEXEC | (access == file_access_t::read_write ? O_RDWR : O_RDONLY) |
                      (creation == file_creation_t::never ? 0 : O_CREAT) |
                      (creation == file_creation_t::truncate ? O_TRUNC : 0);
    last_error_ = io_ok;
    fd_.reset(::open(path.c_str(), flags, mode));
    if (!succeeds(is_open())) {
        log_write_l5(log_, "%S doesn't open (%i: %s)", path, errno, std::strerror(errno));
        return false;
    }
    path_.swap(path);
    return true;
}

void file_t::close() {
    if (fd_.fd() >= 0 && fd_.fd() <= STDERR_FILENO) // the process was started without it
        log_write_l4(log_, "%S was standard descriptor %i", path_, fd_.fd());
    fd_.close();
    path_.clear();
}

bool file_t::lock(bool exclusive) {
    int result;
    do {
        result = flock(fd_.fd(), exclusive ? LOCK_EX : LOCK_SH);
    } while (result != 0 && errno == EINTR);
    if (succeeds(result == 0))
        return true;
    log_write_l5(log_, "%S can't be locked (%i)", path_, errno);
    return false;
}

bool file_t::unlock() {
    if (succeeds(flock(fd_.fd(), LOCK_UN) == 0))
        return true;
    log_write_l5(log_, "%S can't be unlocked (%i)", path_, errno);
    return false;
}

uint64_t file_t::size() {
    struct stat state;
    return succeeds(fstat(fd_.fd(), &state) == 0) ? state.st_size : 0;
}

bool file_t::resize(uint64_t length) {
    return succeeds(ftruncate(fd_.fd(), static_cast<off_t>(length)) == 0);
}

uint64_t file_t::tell() {
    const off_t position = lseek(fd_.fd(), 0, SEEK_CUR);
    return succeeds(position >= 0) ? position : 0;
}

bool file_t::seek(int64_t offset, seek_from_t from) {
    const int origin = from == seek_from_t::current ? SEEK_CUR
                       : from == seek_from_t::end   ? SEEK_END
                                                    : SEEK_SET;
    if (succeeds(lseek(fd_.fd(), offset, origin) >= 0))
        return true;
    log_write_l4(log_, "descriptor %i doesn't go to %i (%i)", fd_.fd(), offset, errno);
    return false;
}

size_t file_t::write(std::span<const uint8_t> bytes) {
    const size_t written = write_fully(fd_.fd(), bytes);
    succeeds(written == bytes.size() || errno == 0);
    return written;
}

size_t file_t::write_text(char_view_t text) {
    return write({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

void file_t::write_all(std::span<const uint8_t> bytes) {
    if (!is_open())
        throw file_io_exception_t(io_invalid_handle);
    if (write(bytes) < bytes.size())
        throw file_io_exception_t(last_error_);
}

size_t file_t::read_exact(std::span<uint8_t> buffer) {
    const size_t count = read_fully(fd_.fd(), buffer);
    succeeds(count == buffer.size() || errno == 0);
    return count;
}

size_t file_t::read(std::span<uint8_t> buffer) {
    if (!is_open())
        throw file_io_exception_t(io_invalid_handle);
    ssize_t count;
    do {
        count = ::read(fd_.fd(), buffer.data(), buffer.size());
    } while (count < 0 && errno == EINTR);
    succeeds(count >= 0);
    if (last_error_ != io_ok)
        throw file_io_exception_t(last_error_);
    if (count == 0)
        throw file_io_exception_t(io_end_of_file);
    return count;
}

void file_t::set_times(int64_t access, int64_t modification, int32_t mode) {
    const std::array<timespec, 2> times = {timespec{access / 1'000'000, 0},
                                           timespec{modification / 1'000'000, 0}};
    futimens(fd_.fd(), times.data());
    if (mode >= 0)
        fchmod(fd_.fd(), mode);
}

bool file_t::succeeds(bool done) {
    if (!done)
        last_error_ = errno_to_io_result(errno);
    return done;
}

size_t read_fully(int fd, std::span<uint8_t> buffer) {
    return go_on(buffer, [fd](std::span<uint8_t> rest) { return ::read(fd, rest.data(), rest.size()); });
}

size_t write_fully(int fd, std::span<const uint8_t> bytes) {
    return go_on(bytes,
                 [fd](std::span<const uint8_t> rest) { return ::write(fd, rest.data(), rest.size()); });
}

} // namespace base
