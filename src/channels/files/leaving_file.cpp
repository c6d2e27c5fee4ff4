#include "channels/files/leaving_file.h"

#include <fcntl.h>

#include <cerrno>
#include <ctime>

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
    const bool is_same = fstat(file_.fd(), &now) == 0 && now.st_size == status_.st_size &&
                         !is_before(status_.st_ctim, now.st_ctim) && !is_before(now.st_ctim, status_.st_ctim);
    return is_same ? io_ok : io_file_busy;
}

} // namespace app
