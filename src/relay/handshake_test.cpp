#include "relay/handshake.h"

#include <gtest/gtest.h>

#include "relay/test_line.h"

namespace vorlix {
namespace {

struct channels_t {
    channels_t() {
        const socket_pair_t sockets;
        near = relay_channel(sockets.near);
        far = relay_channel(sockets.far);
    }
    ref_ptr<packet_channel_t> near, far; // both belong to the calling fiber
};

TEST(handshake, agrees_on_the_highest_version_that_both_allow) {
    const struct {
        version_range_t offered;
        array_t<uint16_t> excluded;
        version_range_t own;
        result_t expected;
        uint16_t version;
    } cases[] = {
        {{3, 5}, {5}, {1, 5}, result_success, 4},
        {{6, 8}, {}, {1, 5}, vorlix_invalid_ver, 0},
        {{1, 2}, {1}, {0, 1}, vorlix_invalid_ver, 0},
        {{0, 0}, {}, {0, 65535}, result_success, 0},
    };
    for (const auto& c : cases) {
        run_in_fiber([&] {
            const channels_t channels;
            version_offer_packet_t offer;
            offer.min_version = c.offered.min;
            offer.max_version = c.offered.max;
            offer.excluded = c.excluded;
            EXPECT_EQ(channels.far->send(0, offer), result_success);
            uint16_t version = 0;
            EXPECT_EQ(handshake_connect(*channels.near, c.own, version, 1, "first", "", enough_time),
                      c.expected);
            EXPECT_EQ(version, c.version);
            if (!c.expected.is_success())
                return;
            ref_ptr<packet_t> packet;
            EXPECT_EQ(channels.far->receive_record(packet, enough_time), result_success);
            const auto hello = packet_cast<hello_packet_t>(packet);
            ASSERT_TRUE(hello);
            EXPECT_EQ(hello->version, c.version);
            EXPECT_EQ(hello->flags, 1 | hello->has_name | hello->has_platform);
            EXPECT_EQ(hello->name, "first");
            EXPECT_EQ(hello->platform, 2);
            EXPECT_FALSE(hello->os_text.is_empty());
        });
    }
}

TEST(handshake, accepts_only_a_version_that_was_offered) {
    hello_packet_t good, old;
    good.version = 4;
    good.flags = hello_packet_t::is_peer;
    old.version = 2;
    const word_packet_t other;
    const struct {
        const packet_t* answer;
        result_t expected;
    } cases[] = {
        {&good, result_success},
        {&old, vorlix_invalid_ver},
        {&other, result_invalid_packet},
        {nullptr, result_timeout},
    };
    for (const auto& c : cases) {
        run_in_fiber([&] {
            const channels_t channels;
            if (c.answer) {
                EXPECT_EQ(channels.far->send(0, *c.answer), result_success);
            }
            uint16_t version = 0, flags = 0;
            EXPECT_EQ(handshake_accept(*channels.near, {3, 5}, version, flags, c.answer ? enough_time : 50),
                      c.expected);
            EXPECT_EQ(version, c.expected.is_success() ? 4 : 0);
            EXPECT_EQ(flags, c.expected.is_success() ? good.flags : 0);
        });
    }
}

} // namespace
} // namespace vorlix
