/*
 * Checks the circular buffer against a deque that gets the same bytes, then its refusals and its
 * shrinking. The random test compares content and size in each round, after writing, peeking and
 * removing.
 */
#include "base/bytes/ring_buffer.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <vector>

#include "base/errors/exception.h"

namespace base {
namespace {

// Against a plain queue, with sizes that make it wrap and grow again and again.
TEST(ring_buffer, gives_back_in_order_what_was_written) {
    // A fixed seed repeats the same sizes in every run.
    std::mt19937 random(1);
    ring_buffer_t buffer;
    std::deque<uint8_t> expected;
    for (int round = 0; round < 3000; ++round) {
        std::vector<uint8_t> bytes(random() % 3000);
        for (uint8_t& byte : bytes)
            expected.push_back(byte = static_cast<uint8_t>(random()));
        buffer.write(bytes);

        std::vector<uint8_t> unread;
        for (const auto& piece : buffer.read_window())
            unread.insert(unread.end(), piece.begin(), piece.end());
        ASSERT_TRUE(std::ranges::equal(unread, expected));

        // The + 1 lets a round take everything, which empties the buffer, and avoids a remainder
        // by zero.
        bytes.resize(random() % (buffer.size() + 1));
        buffer.read(bytes, true);
        ASSERT_EQ(buffer.size(), expected.size());
        ASSERT_TRUE(std::equal(bytes.begin(), bytes.end(), expected.begin()));
        // Reading and skipping take turns, since both must move on by the same number of bytes.
        round % 2 ? buffer.read(bytes) : buffer.skip(bytes.size());
        expected.erase(expected.begin(), expected.begin() + static_cast<int>(bytes.size()));
        ASSERT_EQ(buffer.size(), expected.size());
    }
}

TEST(ring_buffer, refuses_what_it_cannot_give) {
    ring_buffer_t buffer;
    std::vector<uint8_t> bytes(10);
    buffer.write(bytes);
    // One more than was written, though far less than the storage holds: the limit is what is
    // unread.
    bytes.resize(11);
    EXPECT_THROW(buffer.read(bytes), invalid_argument_exception_t);
    EXPECT_THROW(buffer.read(bytes, true), invalid_argument_exception_t);
    EXPECT_THROW(buffer.skip(11), invalid_argument_exception_t);
    EXPECT_THROW(buffer.write_window(UINT32_MAX), out_of_memory_exception_t);
    // The refused calls above must have changed nothing.
    EXPECT_EQ(buffer.size(), 10u);
    buffer.clear();
    EXPECT_TRUE(buffer.is_empty());
}

TEST(ring_buffer, keeps_the_oldest_bytes_when_it_shrinks) {
    ring_buffer_t buffer;
    std::vector<uint8_t> bytes(5000);
    bytes[0] = 1;
    // The last byte that survives, as 4095 of 4096 can be used.
    bytes[4094] = 2;
    buffer.write(bytes);
    buffer.resize(0); // which still is 4096
    ASSERT_EQ(buffer.size(), 4095u);
    bytes.assign(4095, 0);
    buffer.read(bytes);
    EXPECT_EQ(bytes.front(), 1);
    EXPECT_EQ(bytes.back(), 2);
}

} // namespace
} // namespace base
