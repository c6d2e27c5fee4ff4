/*
 * Makes and maps memory files whose size is sealed. create maps its own descriptor through open,
 * so the maker's memory passes the same checks as the receiver's.
 */
#include "base/files/shared_memory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace base {

namespace {

constexpr int seals = F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;

bool is_sealed(const fd_handle_t& descriptor) {
    const int found = fcntl(descriptor.fd(), F_GET_SEALS);
    // The test for an error is needed: -1 has all bits set and would pass the mask.
    return found >= 0 && (found & seals) == seals;
}

} // namespace

shared_memory_t::~shared_memory_t() {
    if (data_)
        munmap(data_, size_);
}

fd_handle_t shared_memory_t::create(size_t size) {
    fd_handle_t descriptor(memfd_create("shared", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    // The size has to be set before the seals, which forbid any change of it.
    if (!descriptor.is_valid() || ftruncate(descriptor.fd(), static_cast<off_t>(size)) != 0 ||
        fcntl(descriptor.fd(), F_ADD_SEALS, seals) != 0) {
        log_write_l4(log_source_t("shared memory"), "%u bytes can't be made (%i)", size, errno);
        descriptor.close();
    }
    // Runs after a failure too, since open also drops the former mapping.
    if (!open(descriptor))
        descriptor.close();
    return descriptor;
}

bool shared_memory_t::open(const fd_handle_t& descriptor) {
    *this = {};
    struct stat state;
    // Once the seals are found, the size can't change between fstat and mmap. Zero bytes can't be
    // mapped.
    if (!is_sealed(descriptor) || fstat(descriptor.fd(), &state) != 0 || state.st_size <= 0)
        return false;
    const auto size = static_cast<size_t>(state.st_size);
    void* const data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, descriptor.fd(), 0);
    if (data == MAP_FAILED) {
        log_write_l4(log_source_t("shared memory"), "%u bytes can't be mapped (%i)", size, errno);
        return false;
    }
    data_ = data;
    size_ = size;
    return true;
}

} // namespace base
