#include "net/framing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "base/bytes/allocation_hooks.h"
#include "net/test_sockets.h"

namespace vorlix {
namespace {

using bytes_t = std::vector<uint8_t>;

TEST(framing, puts_the_length_in_front) {
    const struct {
        framing_t framing;
        size_t size;
        bytes_t length;
    } cases[] = {
        {framing_t::u16, 258, {0x01, 0x02}},
        {framing_t::varint, 0, {0x00}},
        {framing_t::varint, 127, {0x7F}},
        {framing_t::varint, 300, {0xAC, 0x02}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.size);
        const auto packet = mixed_bytes(c.size);
        auto expected = c.length;
        expected.insert(expected.end(), packet.begin(), packet.end());
        byte_fifo_t fifo;
        frame_write(fifo, c.framing, packet);
        EXPECT_TRUE(std::ranges::equal(fifo.unread(), expected));
    }
}

TEST(framing, reads_packets_however_their_bytes_arrive) {
    std::mt19937 random(1);
    for (const framing_t framing : {framing_t::u16, framing_t::varint}) {
        SCOPED_TRACE(static_cast<int>(framing));
        std::vector<bytes_t> sent, received;
        byte_fifo_t line;
        for (const size_t size : {0, 1, 0, 127, 128, 255, 65535, 200'000, 2}) {
            if (framing == framing_t::varint || size <= UINT16_MAX) {
                sent.push_back(mixed_bytes(size));
                frame_write(line, framing, sent.back());
            }
        }
        frame_reader_t reader(framing);
        while (!line.is_empty()) {
            const auto next = line.unread().first(std::min<size_t>(line.size(), 1 + random() % 100'000));
            if (random() % 2) {
                line.consume(reader.add(next));
            } else {
                const auto room = reader.room();
                const size_t count = std::min(room.size(), next.size());
                std::copy_n(next.begin(), count, room.begin());
                reader.add(static_cast<uint32_t>(count));
                line.consume(static_cast<uint32_t>(count));
            }
            if (reader.is_complete()) {
                const blob_t packet = reader.take();
                received.emplace_back(packet.data(), packet.data() + packet.size());
            }
        }
        EXPECT_FALSE(reader.has_begun());
        EXPECT_TRUE(received == sent);
    }
}

TEST(framing, trusts_no_length) {
    const struct {
        bytes_t length;
        bool is_too_long;
    } cases[] = {
        {{0x80, 0x80, 0x80, 0x20}, false}, // 64 MiB
        {{0x81, 0x80, 0x80, 0x20}, true},
        {{0x81, 0x80, 0x80, 0x80, 0x10}, true}, // 2^32 + 1, which is more than 1
        {{0x80, 0x80, 0x80, 0x80, 0x80}, true}, // has no end
    };
    watch_allocations();
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.length));
        frame_reader_t reader(framing_t::varint);
        largest_allocation = 0;
        EXPECT_EQ(reader.add(c.length), c.length.size());
        EXPECT_EQ(reader.is_too_long(), c.is_too_long);
        EXPECT_EQ(reader.add(mixed_bytes(1000)), c.is_too_long ? 0 : 1000);
        EXPECT_LT(largest_allocation, 70'000u);
    }
}

} // namespace
} // namespace vorlix
