#include "base/files/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>
#include <utility>

#include "base/files/file_lock_guard.h"
#include "base/text/format.h"
#include "base/threads/waitable.h"

namespace base {

ipc_object_name_t::ipc_object_name_t(ipc_object_kind_t kind, string_t name, string_t scope, int32_t value)
    : kind_(kind), name_(std::move(name)), scope_(std::move(scope)) {
    if (kind == ipc_object_kind_t::numbered && value == 0)
        kind_ = ipc_object_kind_t::global;
    else if (kind == ipc_object_kind_t::numbered)
        value_ = value;
}

ipc_object_name_t ipc_object_name_t::with_suffix(char_view_t suffix) const {
    ipc_object_name_t longer = *this;
    if (!suffix.empty())
        longer.name_ += "_" + string_t(suffix);
    return longer;
}

string_t ipc_object_name_t::full_name() const {
    return string_format("%S_%S", scope_, name_);
}

bool shared_memory_t::open_or_create(const ipc_object_name_t& name, uint32_t size,
                                     const callable_t<void()>& prepare) {
    close();
    const string_t path = name.full_name();
    if (size == 0)
        log_write_l1(log_, "%S would be created without a size", path);
    for (;;) {
        // Plain first: the kernel may refuse even root the creating form on another user's object.
        fd_handle_t object(shm_open(path.c_str(), O_RDWR, 0));
        if (!object.is_valid() && errno == ENOENT)
            object.reset(shm_open(path.c_str(), O_RDWR | O_CREAT | O_EXCL, 0777));
        if (!object.is_valid() && errno == EEXIST)
            continue;
        if (!object.is_valid()) {
            if (!is_quiet_)
                log_write_l4(log_, "%S can't be opened or created (%i)", path, errno);
            return false;
        }

        const file_lock_guard_t lock(object.fd());
        struct stat state;
        if (fstat(object.fd(), &state) == 0 && state.st_nlink == 0) // removed while we waited
            continue;
        if (!map(object.fd(), size))
            return false;
        if (prepare)
            prepare();
        return true;
    }
}

bool shared_memory_t::create(const ipc_object_name_t& name, uint32_t size) {
    close();
    const string_t path = name.full_name();
    if (size == 0)
        log_write_l1(log_, "%S would be created without a size", path);
    const fd_handle_t object(shm_open(path.c_str(), O_RDWR | O_CREAT | O_EXCL, 0777));
    if (object.is_valid()) {
        const file_lock_guard_t lock(object.fd());
        return map(object.fd(), size);
    }
    if (errno == EEXIST) {
        log_write_l4(log_, "%S was left by somebody, and is removed", path);
        shm_unlink(path.c_str());
    } else if (!is_quiet_) {
        log_write_l4(log_, "%S can't be created (%i)", path, errno);
    }
    return false;
}

bool shared_memory_t::open_existing(const ipc_object_name_t& name) {
    close();
    const fd_handle_t object(shm_open(name.full_name().c_str(), O_RDWR, 0));
    if (!object.is_valid())
        return false;
    const file_lock_guard_t lock(object.fd());
    return map(object.fd(), 0);
}

void shared_memory_t::close() {
    if (data_)
        munmap(data_, size_);
    data_ = nullptr;
    size_ = 0;
    was_created_ = false;
}

// The caller holds the object's lock. An object of size 0 is one that somebody has created and not yet sized:
// whoever has the lock first does it.
bool shared_memory_t::map(int fd, uint32_t size_if_new) {
    struct stat state;
    if (fstat(fd, &state) != 0) {
        log_write_l4(log_, "no size (%i)", errno);
        return false;
    }
    size_t size = state.st_size;
    const bool is_new = size == 0;
    if (is_new && size_if_new == 0)
        return false;
    if (is_new) {
        size = size_if_new;
        fchmod(fd, 0777); // other users' processes meet here, whatever this one's file mask is
        int error;
        do { // reserves the memory: a full /dev/shm fails here, not by a signal at some later write
            error = posix_fallocate(fd, 0, size_if_new);
        } while (error == EINTR);
        if (error != 0) {
            log_write_l4(log_, "no memory of %u bytes (%i)", size_if_new, error);
            return false;
        }
    }
    void* const data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    if (data == MAP_FAILED) {
        log_write_l4(log_, "%u bytes can't be mapped (%i)", size, errno);
        return false;
    }
    data_ = data;
    size_ = size;
    was_created_ = is_new;
    return true;
}

} // namespace base
