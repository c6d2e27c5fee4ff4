#include "base/threads/waitable.h"

#include <unistd.h>

namespace base {

void fd_handle_t::reset(int fd) {
    const int old = std::exchange(fd_, fd);
    if (old >= 0 && old != fd)
        ::close(old);
}

} // namespace base
