#include "base/threads/waitable.h"

#include <unistd.h>

#include <algorithm>

#include "base/errors/log.h"

namespace base {

void slot_table_t::set_idle(uint32_t slot, bool on) {
    const std::lock_guard guard(mutex_);
    is_idle_[slot] = on;
}

void slot_table_t::wake_one(const std::function<void(uint32_t slot)>& wake) {
    const std::lock_guard guard(mutex_);
    // The last one: descriptors are mostly watched by the first.
    const auto idle = std::find(is_idle_.rbegin(), is_idle_.rend(), true);
    if (idle == is_idle_.rend())
        return;
    *idle = false;
    wake(static_cast<uint32_t>(is_idle_.rend() - idle) - 1);
}

void fd_handle_t::reset(int fd) {
    const int old = std::exchange(fd_, fd);
    if (old < 0 || old == fd)
        return;
    if (old <= STDERR_FILENO)
        log_write_l4(log_source_t("handle"), "Invalid close of handle %i.", old);
    ::close(old);
}

} // namespace base
