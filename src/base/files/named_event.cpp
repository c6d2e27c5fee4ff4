#include "base/files/named_event.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <mutex>

#include "base/files/directories.h"
#include "base/files/paths.h"
#include "base/threads/event.h"

namespace base {

namespace {

// Opened for both directions, it is never without a reader or a writer. Any user may have put something else
// at the path, which a link could lead anywhere: only a pipe will do.
fd_handle_t open_pipe(const string_t& path) {
    mkfifo(path.c_str(), 0777);
    fd_handle_t pipe(open(path.c_str(), O_RDWR | O_NONBLOCK | O_NOFOLLOW | O_CLOEXEC));
    struct stat state;
    if (pipe.is_valid() && (fstat(pipe.fd(), &state) != 0 || !S_ISFIFO(state.st_mode))) {
        errno = EEXIST;
        return fd_handle_t();
    }
    if (pipe.is_valid())
        fchmod(pipe.fd(), 0777); // its creator has a file mask, or died before this; only the owner succeeds
    return pipe;
}

} // namespace

bool named_event_t::open(const ipc_object_name_t& name) {
    close();
    const std::lock_guard guard(mutex_);
    name_ = name;
    add_slots(1);
    return !slots_.is_empty();
}

void named_event_t::close() {
    const std::lock_guard guard(mutex_);
    slots_.clear();
}

void named_event_t::signal() {
    const std::lock_guard guard(mutex_);
    if (slots_.is_empty())
        log_write_l4(log_, "%S is signalled and not open", name_.full_name());
    for (const fd_handle_t& slot : slots_) {
        if (write(slot.fd(), "*", 1) == 1)
            return;
        if (errno != EAGAIN) { // full: its waiter has enough to wake up for
            log_write_l4(log_, "%S can't be signalled (%i)", name_.full_name(), errno);
            return;
        }
    }
}

int named_event_t::fd_for(uint32_t slot) const {
    const std::lock_guard guard(mutex_);
    return slots_.is_empty() ? -1 : slots_.at(slot).fd();
}

void named_event_t::acknowledge(uint32_t slot) {
    const std::lock_guard guard(mutex_);
    if (slots_.is_empty()) // closed since the poller looked
        return;
    char signal;
    if (read(slots_.at(slot).fd(), &signal, 1) < 0 && errno != EAGAIN) // another process may have taken it
        log_write_l4(log_, "%S can't be acknowledged (%i)", name_.full_name(), errno);
}

void named_event_t::set_slot_count(uint32_t count) {
    const std::lock_guard guard(mutex_);
    if (!slots_.is_empty())
        add_slots(count);
}

// One process at a time, so that nobody finds a pipe that has not yet its permissions.
void named_event_t::add_slots(uint32_t count) {
    named_mutex_t creation(name_.with_suffix("event_mtx"));
    const std::lock_guard guard(creation);
    while (slots_.count() < count) {
        const string_t name = string_format("%S_%u", name_.with_suffix("subevt").full_name(), slots_.count());
        fd_handle_t pipe = open_pipe(path_join(temp_dir(), name));
        if (!pipe.is_valid()) {
            log_write_l4(log_, "%S can't be opened (%i)", name, errno);
            return;
        }
        slots_.push(std::move(pipe));
    }
}

} // namespace base
