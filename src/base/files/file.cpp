#include "base/files/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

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

bool file_t::open(const string_t& path, file_access_t access, file_creation_t creation, uint32_t mode) {
    const int flags = O_CLOEXEC | (access == file_access_t::read_write ? O_RDWR : O_RDONLY) |
                      (creation == file_creation_t::never ? 0 : O_CREAT) |
                      (creation == file_creation_t::truncate ? O_TRUNC : 0);
    close();
    fd_.reset(::open(path.c_str(), flags, mode));
    if (!is_open())
        log_write_l5(log_, "%S doesn't open (%i: %s)", path, errno, std::strerror(errno));
    return is_open();
}

uint64_t file_t::size() const {
    struct stat state;
    return fstat(fd_.fd(), &state) == 0 ? state.st_size : 0;
}

bool file_t::resize(uint64_t length) {
    return ftruncate(fd_.fd(), static_cast<off_t>(length)) == 0;
}

bool file_t::seek(uint64_t offset) {
    return lseek(fd_.fd(), static_cast<off_t>(offset), SEEK_SET) >= 0;
}

size_t file_t::write(std::span<const uint8_t> bytes) {
    return write_fully(fd_.fd(), bytes);
}

size_t file_t::write_text(char_view_t text) {
    return write({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

size_t file_t::read_exact(std::span<uint8_t> buffer) {
    return read_fully(fd_.fd(), buffer);
}

size_t read_fully(int fd, std::span<uint8_t> buffer) {
    return go_on(buffer, [fd](std::span<uint8_t> rest) { return ::read(fd, rest.data(), rest.size()); });
}

size_t write_fully(int fd, std::span<const uint8_t> bytes) {
    return go_on(bytes,
                 [fd](std::span<const uint8_t> rest) { return ::write(fd, rest.data(), rest.size()); });
}

} // namespace base
