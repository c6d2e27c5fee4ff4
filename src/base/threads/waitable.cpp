/*
 * Stores the new descriptor, then closes the old one unless that was negative or is the same
 * number.
 */
#include "base/threads/waitable.h"

#include <unistd.h>

#include "base/errors/log.h"

namespace base {

void fd_handle_t::reset(int fd) {
    const int old = std::exchange(fd_, fd);
    if (old < 0 || old == fd)
        return;
    if (old <= STDERR_FILENO)
        log_write_l4(log_source_t("handle"), "Invalid close of handle %i.", old);
    ::close(old);
}

} // namespace base
