#include "net/fragments.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>

#include "actor/test_run.h"
#include "base/bytes/encodings.h"

namespace vorlix {
namespace {

using fiber::run_in_fiber;

constexpr uint32_t max_fragment = 100;
const endpoint_t sender(ipv4_t(10, 0, 0, 1), 5000), other(ipv4_t(10, 0, 0, 2), 5000);

std::vector<uint8_t> message_of(size_t size, uint32_t seed = 1) {
    std::mt19937 random(seed);
    std::vector<uint8_t> bytes(size);
    std::ranges::generate(bytes, random);
    return bytes;
}

// The messages that have arrived since, and of whom.
using arrived_t = std::vector<std::pair<std::vector<uint8_t>, ipv4_t>>;
arrived_t arrived() {
    arrived_t messages;
    while (const auto message = fiber::calling_fiber().try_receive()) {
        const auto* const whole = fiber::msg_cast<fragment_data_t>(*message);
        const auto bytes = whole->data.bytes();
        messages.push_back({{bytes.begin(), bytes.end()}, whole->sender.ipv4()});
    }
    return messages;
}

TEST(fragments, are_joined_whatever_their_order) {
    const struct {
        size_t size, fragments, last;
    } cases[] = {{0, 0, 0}, {1, 1, 1}, {100, 1, 100}, {101, 2, 1}, {1000, 10, 100}, {25001, 251, 1}};
    run_in_fiber([&] {
        fragment_assembler_t assembler(max_fragment);
        for (const auto& c : cases) {
            SCOPED_TRACE(c.size);
            const auto message = message_of(c.size);
            auto datagrams = assembler.split(message);
            ASSERT_EQ(datagrams.size(), c.fragments);
            if (datagrams.empty())
                continue;
            EXPECT_EQ(datagrams.back().size(), 17 + c.last);

            std::ranges::shuffle(datagrams, std::mt19937(1));
            if (datagrams.size() > 1)
                datagrams.insert(datagrams.begin(), datagrams.front()); // it comes twice
            for (const blob_t& datagram : datagrams) {
                EXPECT_TRUE(arrived().empty());
                EXPECT_TRUE(assembler.receive(datagram, sender));
            }
            EXPECT_EQ(arrived(), (arrived_t{{message, sender.ipv4()}}));
        }
    });
}

TEST(fragments, look_as_other_computers_expect) {
    const fragment_assembler_t assembler(2);
    const auto datagrams = assembler.split(bytes_of("abc"));
    ASSERT_EQ(datagrams.size(), 2u);
    EXPECT_EQ(blob_to_hex(datagrams[0]),
              "42e52558ce2382ff560000000200000002"
              "6162");
    EXPECT_EQ(blob_to_hex(datagrams[1]),
              "42e52558ce2382ff560001000200000001"
              "63");
}

TEST(fragments, of_different_senders_are_never_mixed) {
    run_in_fiber([] {
        fragment_assembler_t assembler(max_fragment);
        const auto message = message_of(150);
        const auto datagrams = assembler.split(message);
        EXPECT_TRUE(assembler.receive(datagrams[0], sender));
        EXPECT_TRUE(assembler.receive(datagrams[1], other));
        EXPECT_TRUE(arrived().empty());
        EXPECT_TRUE(assembler.receive(datagrams[0], other));
        EXPECT_TRUE(assembler.receive(datagrams[1], sender));
        EXPECT_EQ(arrived(), (arrived_t{{message, other.ipv4()}, {message, sender.ipv4()}}));
    });
}

TEST(fragments, that_are_wrong_change_nothing) {
    run_in_fiber([] {
        fragment_assembler_t assembler(max_fragment);
        const auto message = message_of(150);
        const auto datagrams = assembler.split(message);
        EXPECT_TRUE(assembler.receive(datagrams[0], sender));

        const auto changed = [&](size_t position, uint8_t value) {
            std::vector<uint8_t> bytes(datagrams[1].bytes().begin(), datagrams[1].bytes().end());
            bytes[position] = value;
            return bytes;
        };
        constexpr size_t marker = 0, index = 10, count = 12, size = 16;
        EXPECT_FALSE(assembler.receive(changed(marker, 'A'), sender));
        EXPECT_FALSE(assembler.receive(changed(index, 2), sender));
        EXPECT_FALSE(assembler.receive(changed(count, 3), sender)); // more than the first one told
        EXPECT_FALSE(assembler.receive(changed(count, 1), sender));
        EXPECT_FALSE(assembler.receive(changed(size, 51), sender)); // more than there is
        EXPECT_FALSE(assembler.receive({}, sender));
        const fragment_assembler_t larger(max_fragment + 1);
        EXPECT_FALSE(assembler.receive(larger.split(message)[0], sender));
        EXPECT_TRUE(arrived().empty());

        EXPECT_TRUE(assembler.receive(datagrams[1], sender));
        EXPECT_EQ(arrived(), (arrived_t{{message, sender.ipv4()}}));
    });
}

TEST(fragments, of_a_message_that_is_not_completed_are_dropped_in_time) {
    run_in_fiber([] {
        fragment_assembler_t assembler(max_fragment, std::chrono::milliseconds(20));
        const auto datagrams = assembler.split(message_of(150));
        EXPECT_TRUE(assembler.receive(datagrams[0], sender));
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_TRUE(assembler.receive(datagrams[1], sender));
        EXPECT_TRUE(arrived().empty());
    });
}

// A flood can't fill the memory, and lets through what comes in one go.
TEST(fragments, that_nobody_completes_make_room_for_newer_ones) {
    const struct {
        const char* kind;
        uint32_t max_fragment;
        int messages;
        size_t fragments;
    } floods[] = {{"many messages", 100, fragment_assembler_t::max_pending_messages, 2},
                  {"many bytes", 60000, 2, 150}};
    run_in_fiber([&] {
        for (const auto& flood : floods) {
            SCOPED_TRACE(flood.kind);
            fragment_assembler_t assembler(flood.max_fragment);
            const std::vector<uint8_t> message(flood.max_fragment + 1);
            const auto datagrams = assembler.split(message);
            EXPECT_TRUE(assembler.receive(datagrams[0], sender));
            for (int i = 1; i <= flood.messages; ++i) {
                auto flooding = assembler.split(
                    std::vector<uint8_t>(flood.max_fragment * flood.fragments, static_cast<uint8_t>(i)));
                flooding.pop_back();
                for (const blob_t& datagram : flooding)
                    assembler.receive(datagram, other);
            }
            EXPECT_TRUE(assembler.receive(datagrams[1], sender));
            EXPECT_TRUE(arrived().empty());
            EXPECT_TRUE(assembler.receive(datagrams[0], sender));
            EXPECT_EQ(arrived(), (arrived_t{{message, sender.ipv4()}}));
        }
    });
}

} // namespace
} // namespace vorlix
