#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "base/errors/log.h"

namespace base {

// Hands out many large buffers of one size, and takes them all back at once. They lie in regions of address
// space, which cost memory only from the first buffer in them on:
//
//   |  region 0: buffer buffer buffer  |  region 1: buffer (next)      |  region 2: only reserved  |
//
// At first it reserves `initial` bytes, and when these are used up the rest of `limit`. Where the address
// space has no room for that in one piece, it makes do with several of at least `min_region` bytes.
class memory_arena_t {
public:
    memory_arena_t(size_t limit, size_t min_region, size_t initial);
    memory_arena_t(const memory_arena_t&) = delete;
    memory_arena_t& operator=(const memory_arena_t&) = delete;
    ~memory_arena_t() { release(0); }

    uint8_t* alloc(size_t n); // raises "index" when there is no more
    void reset();             // ends the life of every buffer, and keeps only the first region's memory
    void trim();              // gives back address space beyond `initial` that holds no buffer

private:
    struct region_t {
        uint8_t* base;
        size_t size;
    };

    void log_failure(const char* what, size_t size) const;
    void reserve(size_t n);
    void release(size_t first); // this region and those behind it
    bool find_room(size_t n);

    log_source_t log_{"arena"};
    const size_t limit_;
    const size_t min_region_;
    const size_t initial_;
    size_t reserved_ = 0;
    std::vector<region_t> regions_;
    size_t current_ = 0; // the region of the next buffer, and where in it that one starts
    size_t offset_ = 0;
};

} // namespace base
