/*
 * Tests the congestion window on a simulated line, in simulated time, so nothing depends on the
 * speed of the computer. The line hands the window's marks back as answers one round trip after
 * the bytes before them have left the queue, and sends whenever the window isn't full. The tests
 * change the line's rate, round trip or load between runs, then compare what it carried, how long
 * bytes waited and which rate the window believes in.
 */
#include "net/congestion_window.h"

#include <gtest/gtest.h>

namespace vorlix {
namespace {

// A line with a queue in front of it, and somebody who has more to send, always or until he waits.
class busy_line_t {
public:
    busy_line_t(double bytes_per_ms, double trip_ms) : rate(bytes_per_ms), round_trip_ms(trip_ms) {}

    struct outcome_t {
        double carried = 0;  // the part of what it could
        double queue_ms = 0; // that a byte has waited on the average
    };
    // Clock, queue, unanswered marks and the window go on from one run to the next, so a first run
    // can teach the window and a second one measure it. What is left of `to_send` at the end is
    // forgotten.
    outcome_t run(double seconds, uint64_t to_send = UINT64_MAX) {
        const double end = now_ms_ + seconds * 1000, begin = now_ms_;
        double carried = 0, waited = 0;
        uint32_t steps = 0;
        for (; now_ms_ < end; now_ms_ += step_ms, ++steps) {
            // Answers come before sending, as they make room in the window for this very step.
            for (; !answers_.empty() && answers_.front().at_ms <= now_ms_; answers_.pop_front())
                window.set_arrived(answers_.front().mark, sent_, to_send > 0, now());
            mark();
            while (to_send > 0 && !window.is_full(sent_) && free_ms_ < now_ms_ + most_queue_ms) {
                const uint64_t size = std::min<uint64_t>(packet, to_send);
                to_send -= size;
                sent_ += size;
                // The first `at_once` bytes take no time on the line. Of 100'000, 48 packets of
                // 2048 use up 98'304; the next one has 1696 free and counts with 352.
                const uint64_t counted = size - std::min(at_once, size);
                at_once -= size - counted;
                // The line is taken until free_ms_. A packet begins behind the queue, or now if
                // the line was idle, since lost time can't be made up. At 250 bytes a ms it takes
                // 8.2 ms.
                free_ms_ = std::max(free_ms_, now_ms_) + static_cast<double>(counted) / rate;
                mark();
            }
            carried += free_ms_ > now_ms_ ? step_ms : 0;
            waited += std::max(free_ms_ - now_ms_, 0.0);
        }
        return {carried / (now_ms_ - begin), waited / steps};
    }

    double rate;          // in bytes a millisecond
    uint64_t at_once = 0; // bytes that a router lets through before it counts
    double round_trip_ms;
    congestion_window_t window;

private:
    static constexpr double step_ms = 0.25;
    static constexpr uint32_t packet = 2048;
    // Before the first answer the window lets almost 4 GiB through, and without this bound one
    // step would send it all.
    static constexpr double most_queue_ms = 500;

    congestion_window_t::moment_t now() const {
        return congestion_window_t::moment_t(std::chrono::microseconds(static_cast<int64_t>(now_ms_ * 1000)));
    }
    void mark() {
        if (!window.wants_mark(sent_))
            return;
        window.add_mark(sent_, now());
        // A mark waits behind the bytes already queued: with the line taken until 100 ms and a
        // round trip of 30, its answer comes at 130, whether it left at 60 or at 90.
        answers_.push_back({std::max(free_ms_, now_ms_) + round_trip_ms, sent_});
    }

    struct answer_t {
        double at_ms;
        uint64_t mark;
    };
    double now_ms_ = 0, free_ms_ = 0;
    uint64_t sent_ = 0;
    std::deque<answer_t> answers_;
};

TEST(congestion_window, fills_a_line_and_no_queue) {
    const struct {
        double rate, round_trip_ms, seconds_to_learn;
    } cases[] = {{250, 1, 1}, {500, 100, 2}, {12'500, 30, 2}, {100'000, 5, 2}, {10'000, 300, 8}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.rate) + ", " + std::to_string(c.round_trip_ms));
        busy_line_t line(c.rate, c.round_trip_ms);
        // The start isn't measured. The last line wants about 10'000 * (300 + 25) bytes, some
        // seven doublings from the first 32 KiB, each of which takes a round of 300 ms.
        line.run(c.seconds_to_learn);
        const auto outcome = line.run(20);
        EXPECT_GT(outcome.carried, 0.93);
        EXPECT_LT(outcome.queue_ms, 50);
        EXPECT_NEAR(line.window.rate(), c.rate, c.rate / 10);
    }
}

// The first rate that anybody hears of may choose the quality of a whole session.
TEST(congestion_window, does_not_take_a_still_screen_for_a_slow_line) {
    for (const double round_trip_ms : {1, 30, 150}) {
        // With a window of 32 KiB a mark is due after 4096 bytes, so with every ninth of these
        // packets of 500. The different counts let the rush begin at each distance from the last
        // mark.
        for (uint64_t signs_of_life = 20; signs_of_life < 60; ++signs_of_life) {
            SCOPED_TRACE(std::to_string(round_trip_ms) + ", " + std::to_string(signs_of_life));
            busy_line_t line(12'500, round_trip_ms);
            for (uint64_t i = 0; i < signs_of_life; ++i)
                line.run(0.5, 500);
            // 500 bytes in half a second would look like 1 byte a ms. As nothing more waited to be
            // sent, that must not count as a rate.
            EXPECT_EQ(line.window.rate(), 0);
            for (uint32_t i = 0; i < 20; ++i) {
                line.run(0.1);
                EXPECT_TRUE(line.window.rate() == 0 || line.window.rate() > 200) << line.window.rate();
            }
            EXPECT_GT(line.window.rate(), 10'000);
        }
    }
}

TEST(congestion_window, knows_a_fast_line_by_one_picture) {
    for (const double round_trip_ms : {1, 30}) {
        busy_line_t line(125'000, round_trip_ms);
        for (uint32_t i = 0; i < 20; ++i)
            line.run(0.5, 500);
        // A burst is measured over at least 20 ms, so this picture can show about 5000 bytes a ms,
        // not the line's 125'000. The test asks only whether the line is known to be fast.
        line.run(1, 100'000);
        EXPECT_GT(line.window.rate(), 1500);
    }
}

// Many lines carry a picture at once, and a film much slower.
TEST(congestion_window, fills_no_queue_behind_a_router_that_lets_a_picture_through) {
    for (const double round_trip_ms : {30, 150}) {
        busy_line_t line(250, round_trip_ms);
        line.run(2, 500);
        // Set only after the first small packet, and never filled up again: the picture uses it
        // up, and all that follows goes at 250 bytes a ms.
        line.at_once = 100'000;
        line.run(1, 100'000);
        EXPECT_GT(line.window.rate(), 1500);
        EXPECT_LT(line.run(2).queue_ms, 300);
        EXPECT_NEAR(line.window.rate(), 250, 50);
    }
}

TEST(congestion_window, follows_a_line_that_carries_less_or_more) {
    busy_line_t line(12'500, 30);
    line.run(5);
    for (const double rate : {500, 12'500}) {
        // The window has grown to about 12'500 * (30 + 25) = 687'500 bytes, for which the slower
        // line needs 1.4 seconds. It has to forget the old rate, and later find it again.
        line.rate = rate;
        line.run(4);
        const auto outcome = line.run(5);
        EXPECT_GT(outcome.carried, 0.93) << rate;
        EXPECT_LT(outcome.queue_ms, 50) << rate;
    }
}

TEST(congestion_window, follows_a_way_that_becomes_longer) {
    busy_line_t line(5000, 10);
    line.run(5);
    line.round_trip_ms = 300;
    line.run(8);
    EXPECT_GT(line.run(5).carried, 0.8);
}

TEST(congestion_window, does_not_give_way_for_ever_to_others_who_fill_a_queue) {
    busy_line_t line(500, 50);
    line.run(5);
    // The others' queue is played by a longer round trip. The old window of 500 * (50 + 25) =
    // 37'500 bytes would keep the line busy for 75 of each 200 ms, so 0.7 is only reached if the
    // window accepts the new round trip.
    line.round_trip_ms = 200;
    line.run(5);
    EXPECT_GT(line.run(10).carried, 0.7);
}

TEST(congestion_window, has_no_limit_while_nobody_answers) {
    congestion_window_t window;
    EXPECT_TRUE(window.wants_mark(0));
    window.add_mark(0, {});
    EXPECT_FALSE(window.wants_mark(1 << 30)) << "he doesn't know them";
    window.set_arrived(7, 1 << 30, true, {}); // nor does he know what he says
    EXPECT_FALSE(window.is_full(1 << 30));
    // The limit begins with this answer, and counts from all that was sent until now: nothing is
    // on its way at first, and 100'000 more bytes exceed the first 32 KiB.
    window.set_arrived(0, 1 << 30, true, {});
    EXPECT_FALSE(window.is_full(1 << 30));
    EXPECT_TRUE(window.is_full((1 << 30) + 100'000));
}

} // namespace
} // namespace vorlix
