#include "base/processes/process_waiter.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>

#include "base/errors/exception.h"
#include "base/threads/msg_loop.h"

namespace base {

namespace {

std::shared_ptr<msg_loop_t> shared_watcher() {
    static std::mutex mutex;
    static std::weak_ptr<msg_loop_t> shared;
    const std::lock_guard guard(mutex);
    std::shared_ptr<msg_loop_t> watcher = shared.lock();
    if (!watcher) {
        watcher = std::make_shared<msg_loop_t>();
        watcher->start("proc");
        shared = watcher;
    }
    return watcher;
}

} // namespace

void process_waiter_t::set_process(const process_handle_t& process) {
    if (watcher_)
        watcher_->watch_remove(end_);
    watcher_.reset();
    end_.close();
    reset();
    process_ = process;
    if (!process.is_set())
        return;

    end_.reset(static_cast<int>(syscall(SYS_pidfd_open, process.pid, 0)));
    if (end_.is_valid()) {
        watcher_ = shared_watcher();
        watcher_->watch_add(end_, [this, watcher = watcher_.get()] {
            watcher->watch_remove(end_);
            signal();
        });
    } else if (errno == ESRCH || errno == EINVAL || errno == ENOENT) { // there is no such process
        signal();
    } else {
        throw unix_exception_t(errno, "pidfd_open");
    }
}

} // namespace base
