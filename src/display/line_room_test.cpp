#include "display/line_room.h"

#include <gtest/gtest.h>

namespace app {
namespace {

// Frames one after the other over a line of so many bytes a millisecond, which is full while more than 20 ms
// wait. What the last one might take.
uint32_t room_after(double bytes_per_ms, uint64_t time_ms, line_room_t& room) {
    double queued = 0;
    for (uint64_t now = 0; now < time_ms; ++now) {
        queued = std::max(queued - bytes_per_ms, 0.0);
        room.set_full(queued > 20 * bytes_per_ms, now);
        if (!room.is_full() && now % 4 == 0) {
            room.add_sent(room.bytes(), false, now);
            queued += room.bytes();
        }
    }
    return room.bytes();
}

TEST(line_room, is_what_the_line_carries_while_a_letter_may_wait) {
    line_room_t room;
    EXPECT_NEAR(room_after(60, 3000, room), 60 * 40, 600);
    EXPECT_NEAR(room_after(250, 3000, room), 250 * 40, 2500);
    EXPECT_GT(room_after(12'000, 3000, room), 300'000u);

    room_after(250, 3000, room);
    const uint32_t before = room.bytes();
    room.add_sent(50, true, 10'000); // a letter, while a file fills the line
    room.set_full(true, 10'001);
    room.set_full(false, 12'000);
    EXPECT_EQ(room.bytes(), before);
}

// A router that keeps much hides how little the line behind it carries, but the viewer sees it.
TEST(line_room, follows_what_comes_late) {
    line_room_t room;
    uint64_t now = 0;
    const auto send = [&](uint32_t bytes) {
        room.add_sent(bytes, false, now += 10);
        return room.bytes();
    };
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(send(room.bytes() / 10), 16u * 1024); // which nobody needs tells nothing
    while (send(room.bytes()) < 1'000'000) {
    }
    EXPECT_EQ(room.most_on_the_way(50), UINT64_MAX);
    room.set_late(100'000, 400);
    EXPECT_EQ(room.bytes(), 10'000u);
    EXPECT_EQ(room.most_on_the_way(40), 30'000u);
    room.set_late(2000, 0);
    EXPECT_EQ(room.bytes(), 10'000u);
    for (int i = 0; i < 6; ++i)
        room.set_late(room.bytes(), 30);
    EXPECT_EQ(room.bytes(), 640'000u);
}

} // namespace
} // namespace app
