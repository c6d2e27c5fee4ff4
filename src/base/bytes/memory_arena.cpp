/*
 * Hands out buffers by moving a position, current_ and offset_, forward through reserved regions
 * of address space. A region becomes accessible with its first buffer. reset() moves the position
 * back to the start and returns the memory of later regions, but keeps their addresses; trim()
 * then unmaps regions that aren't needed.
 */
#include "base/bytes/memory_arena.h"

#include <sys/mman.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/errors/exception.h"

namespace base {

namespace {

constexpr size_t page_size = 4096;

} // namespace

memory_arena_t::memory_arena_t(size_t limit, size_t min_region, size_t initial)
    : limit_(limit), min_region_(std::max(min_region, page_size)), initial_(initial) {
    reserve(initial);
    if (regions_.empty())
        throw invalid_argument_exception_t("index");
    log_write_l6(log_, "reserved %u MiB", reserved_ >> 20);
}

// Reads errno, so it has to come right after the call that failed.
void memory_arena_t::log_failure(const char* what, size_t size) const {
    log_write_l4(log_, "can't %s %u MiB: %s (%i)", what, size >> 20, std::strerror(errno), errno);
}

void memory_arena_t::reserve(size_t n) {
    // This ends the halving below, and pieces this small are given up. It also leaves the
    // constructor without a region when `initial` is too small.
    if (n < min_region_)
        return;
    void* const base = mmap(nullptr, n, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (base != MAP_FAILED) {
        regions_.push_back({static_cast<uint8_t*>(base), n});
        reserved_ += n;
        return;
    }
    log_failure("reserve", n);
    reserve(n / 2);
    reserve(n - n / 2);
}

void memory_arena_t::release(size_t first) {
    for (; regions_.size() > first; regions_.pop_back()) {
        munmap(regions_.back().base, regions_.back().size);
        reserved_ -= regions_.back().size;
    }
}

bool memory_arena_t::find_room(size_t n) {
    // What is left of a region that is too short stays unused until reset(). When no region fits,
    // current_ ends up at regions_.size(), just where reserve() adds the next one.
    while (current_ < regions_.size() && regions_[current_].size - offset_ < n) {
        ++current_;
        offset_ = 0;
    }
    return current_ < regions_.size();
}

uint8_t* memory_arena_t::alloc(size_t n) {
    if (!find_room(n) && reserved_ < limit_)
        reserve(limit_ - reserved_);
    if (!find_room(n))
        throw invalid_argument_exception_t("index");

    const region_t& region = regions_[current_];
    // An offset of 0 marks the region's first buffer; one call opens the whole region for those
    // that follow.
    if (offset_ == 0 && mprotect(region.base, region.size, PROT_READ | PROT_WRITE) != 0) {
        log_failure("commit", region.size);
        throw out_of_memory_exception_t();
    }
    offset_ += n;
    // Buffers follow each other without padding, so their alignment depends on the sizes asked
    // for.
    return region.base + offset_ - n;
}

void memory_arena_t::reset() {
    // current_ may be one past the last region, hence both bounds.
    for (size_t i = 1; i < regions_.size() && i <= current_; ++i) {
        const auto [base, size] = regions_[i];
        if (madvise(base, size, MADV_DONTNEED) != 0 || mprotect(base, size, PROT_NONE) != 0)
            log_failure("give back", size);
    }
    current_ = 0;
    offset_ = 0;
}

void memory_arena_t::trim() {
    const size_t used = current_ + (offset_ > 0);
    size_t kept = 0;
    // Keeps regions from the front until they add up to `initial` and include those with buffers.
    // With regions of 4 and 8 MiB and an `initial` of 4, only the first stays after a reset().
    for (size_t size = 0; kept < regions_.size() && (size < initial_ || kept < used); ++kept)
        size += regions_[kept].size;
    release(kept);
}

} // namespace base
