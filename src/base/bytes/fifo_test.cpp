/*
 * Drives the buffer through each way of finding room, a refused length and a move. The bytes are
 * numbered, so a lost, repeated or misplaced one shows up in the comparison.
 */
#include "base/bytes/fifo.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "base/errors/exception.h"

namespace base {
namespace {

std::vector<uint8_t> counted(uint32_t n) {
    std::vector<uint8_t> bytes(n);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    return bytes;
}

// Every way in which room is found must keep the unread bytes whole and in order.
TEST(byte_fifo, keeps_unread_bytes_while_it_makes_room) {
    // With 16 bytes of capacity, "moved to the front" has 4 free behind 2 unread: 10 more don't
    // fit there, but 12 fit in the block. "Grown once" needs 12 + 15 = 27 and gets 32; "several
    // times" needs 216 and gets 256.
    struct {
        const char* how;
        uint32_t capacity, filled, consumed, added;
    } const cases[] = {
        {"in place", 16, 4, 2, 6},
        {"moved to the front", 16, 12, 10, 10},
        {"grown once", 16, 16, 4, 15},
        {"grown several times", 16, 16, 0, 200},
        {"grown from nothing", 0, 0, 0, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.how);
        const auto all = counted(c.filled + c.added);
        byte_fifo_t fifo(c.capacity);
        fifo.append({all.data(), c.filled});
        fifo.consume(c.consumed);
        fifo.append({all.data() + c.filled, c.added});

        const auto unread = fifo.unread();
        // Given both ends, equal() compares the lengths too.
        EXPECT_TRUE(std::equal(unread.begin(), unread.end(), all.begin() + c.consumed, all.end()));
    }
}

TEST(byte_fifo, refuses_a_length_it_cannot_hold_and_stays_whole) {
    byte_fifo_t fifo;
    fifo.append(counted(4096));
    // Added to 4096 in 32 bits, this length would wrap to 3840 and seem to fit.
    EXPECT_THROW(fifo.reserve(0xFFFFFF00u), out_of_memory_exception_t);
    EXPECT_EQ(fifo.size(), 4096u);
}

TEST(byte_fifo, can_be_used_after_its_bytes_moved_on) {
    byte_fifo_t first, second;
    first.append(counted(10));
    second.append(counted(3));
    second = std::move(first);
    EXPECT_EQ(second.size(), 10u);
    EXPECT_TRUE(first.is_empty());
    // The move left no block behind, so this append allocates a new one.
    first.append(counted(5));
    EXPECT_EQ(first.size(), 5u);
}

} // namespace
} // namespace base
