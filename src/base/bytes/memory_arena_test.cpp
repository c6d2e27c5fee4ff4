#include "base/bytes/memory_arena.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <vector>

#include "base/errors/exception.h"

namespace base {
namespace {

constexpr size_t mib = 1 << 20;

// Fills every buffer, so that one that overlaps another or leaves its region is noticed.
uint32_t count_buffers(memory_arena_t& arena, size_t size) {
    std::vector<uint32_t*> buffers;
    try {
        for (;;) {
            auto* const words = reinterpret_cast<uint32_t*>(arena.alloc(size));
            std::fill_n(words, size / sizeof(uint32_t), static_cast<uint32_t>(buffers.size()));
            buffers.push_back(words);
        }
    } catch (const invalid_argument_exception_t&) {
    }
    for (uint32_t i = 0; i < buffers.size(); ++i)
        EXPECT_TRUE(std::all_of(
            buffers[i], buffers[i] + size / sizeof(uint32_t), [&](uint32_t word) { return word == i; }));
    return static_cast<uint32_t>(buffers.size());
}

// Whether memory stands behind an address; -1 where there isn't even address space.
int is_resident(const void* address) {
    unsigned char page = 0;
    return mincore(const_cast<void*>(address), 1, &page) == 0 ? page & 1 : -1;
}

TEST(memory_arena, grows_to_its_limit_and_starts_over) {
    memory_arena_t arena(12 * mib, mib, 4 * mib);
    uint8_t* const first = arena.alloc(mib);
    EXPECT_EQ(count_buffers(arena, mib), 11u);
    arena.trim(); // which leaves regions with buffers alone
    arena.reset();

    EXPECT_EQ(arena.alloc(4 * mib), first);
    uint8_t* const second = arena.alloc(mib);
    EXPECT_EQ(is_resident(second), 0); // its old memory went back to the system
    second[0] = 1;
    EXPECT_EQ(is_resident(second), 1);
    arena.reset();
    arena.trim();
    EXPECT_EQ(is_resident(second), -1);
    EXPECT_EQ(count_buffers(arena, mib), 12u);
}

TEST(memory_arena, needs_a_first_region) {
    EXPECT_THROW(memory_arena_t(mib, mib, 0), invalid_argument_exception_t);
}

// The rest of the address space is too small for the reservation in one piece, and for some of its pieces.
TEST(memory_arena, makes_do_with_pieces_that_no_buffer_crosses) {
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages;
    rlimit limit = {};
    getrlimit(RLIMIT_AS, &limit);
    const rlimit tight = {pages * static_cast<size_t>(sysconf(_SC_PAGESIZE)) + 51 * mib, limit.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_AS, &tight), 0);
    uint32_t count = 0;
    {
        memory_arena_t arena(64 * mib, 4 * mib, 64 * mib);
        count = count_buffers(arena, 3 * mib);
    }
    setrlimit(RLIMIT_AS, &limit);
    EXPECT_EQ(count, 32u / 3 + 16 / 3);
}

} // namespace
} // namespace base
