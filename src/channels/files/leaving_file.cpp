#include "channels/files/leaving_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <vector>

#include "base/files/file.h"
#include "base/system/clocks.h"
#include "channels/files/folders.h"

namespace app {

namespace {

bool is_before(const timespec& a, const timespec& b) {
    return a.tv_sec < b.tv_sec || (a.tv_sec == b.tv_sec && a.tv_nsec < b.tv_nsec);
}

} // namespace

io_result_t leaving_file_t::open(const fd_handle_t& folder, const std::string& name) {
    constexpr int flags = O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
    file_.reset(openat(folder.fd(), name.c_str(), flags));
    if (!file_.is_valid() || fstat(file_.fd(), &status_) != 0)
        return last_result();
    if (!S_ISREG(status_.st_mode))
        return io_invalid_parameter;
    wait_for_tick();
    return io_ok;
}

// Changes are stamped with the tick of a slow clock. A second one in the tick of the first couldn't be told.
void leaving_file_t::wait_for_tick() {
    constexpr int most_ticks = 5; // a network's disk may have its own time
    constexpr uint32_t tick_ms = 4;
    for (int i = 0; i < most_ticks; ++i) {
        timespec now = {};
        clock_gettime(CLOCK_REALTIME_COARSE, &now);
        if (is_before(status_.st_ctim, now) || fstat(file_.fd(), &status_) != 0)
            return;
        sleep_ms(tick_ms);
    }
}

io_result_t leaving_file_t::read(uint32_t length, blob_t& bytes) {
    bytes = blob_alloc(length);
    errno = 0;
    const auto count = static_cast<uint32_t>(read_fully(file_.fd(), {bytes.writable(), length}));
    if (count < length && errno != 0)
        return last_result();
    bytes.truncate(count);
    struct stat now = {};
    if (fstat(file_.fd(), &now) != 0 || now.st_size < status_.st_size)
        return io_file_busy;
    const bool has_grown = now.st_size > status_.st_size;
    if (has_grown)
        bytes.truncate(static_cast<uint32_t>(std::min<uint64_t>(count, size() - position_)));
    else if (is_before(status_.st_ctim, now.st_ctim) || is_before(now.st_ctim, status_.st_ctim))
        return io_file_busy;
    position_ += bytes.size();
    digest_.update(bytes);
    // Its times don't tell whether others have only appended to it.
    const bool is_in_doubt = has_grown && !bytes.is_empty() && position_ == size();
    return is_in_doubt && !is_still_there() ? io_file_busy : io_ok;
}

// What is read twice, and is the same, was all there at the moment between the two.
bool leaving_file_t::is_still_there() const {
    constexpr uint64_t step = 256 << 10;
    std::vector<uint8_t> part(step);
    xxh32_t digest(0);
    for (uint64_t at = 0; at < size();) {
        const ssize_t count =
            pread(file_.fd(), part.data(), std::min(step, size() - at), static_cast<off_t>(at));
        if (count < 0 && errno == EINTR)
            continue;
        if (count <= 0)
            return false;
        digest.update({part.data(), static_cast<size_t>(count)});
        at += static_cast<uint64_t>(count);
    }
    return digest.value() == digest_.value();
}

} // namespace app
