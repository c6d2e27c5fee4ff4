#include "channels/sound_buffer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <deque>
#include <numbers>
#include <random>

namespace app {
namespace {

// A second has few samples, so that days pass quickly. The tone's waves have 40.
constexpr uint32_t rate = 4000;
constexpr double tone = 100;
constexpr double loud = 8000;
constexpr size_t frame = rate / 50;

// A computer that plays a tone, a line, and a loudspeaker. All times are in milliseconds of the latter.
struct line_t {
    explicit line_t(uint32_t seed) : random(seed) {}

    void run(double ms) {
        for (const double end = now + ms; now < end;)
            tick();
    }
    void tick() { // what the loudspeaker takes at once
        now += step;
        const double length = 20 * (1 + clock_error);
        for (; next_frame <= now; next_frame += length) {
            const double late = varies > 0 ? std::uniform_real_distribution(0.0, varies)(random) : 0;
            const double before = frames.empty() ? 0 : frames.back().arrival;
            frames.push_back({std::max({next_frame + late, stalled_until, before}), next_frame});
        }
        for (; !frames.empty() && frames.front().arrival <= now; frames.pop_front()) {
            std::vector<sound_sample_t> samples(frame);
            for (sound_sample_t& sample : samples) {
                sample.left = static_cast<int16_t>(loud * std::sin(phase));
                sample.right = static_cast<int16_t>(-sample.left);
                phase = std::fmod(phase + 2 * std::numbers::pi * tone / rate, 2 * std::numbers::pi);
            }
            buffer.put(samples, frames.front().arrival);
            newest = frames.front().end;
        }
        std::vector<sound_sample_t> out(static_cast<size_t>(step * rate / 1000));
        buffer.take(out, now);
        delay = now - newest + buffer.waiting_ms();
        for (const sound_sample_t sample : out) {
            steepest = std::max(steepest, std::abs(sample.left - last));
            last = sample.left;
            still = std::abs(last) < loud / 20 ? still + 1 : 0;
            gaps += still == rate / tone / 2; // half a wave without sound
        }
    }

    struct frame_t {
        double arrival, end;
    };
    std::mt19937 random;
    sound_buffer_t buffer{rate};
    double clock_error = 0, varies = 0, step = 10, stalled_until = 0;

    double now = 0, next_frame = 0, newest = 0, phase = 0;
    std::deque<frame_t> frames;
    double delay = 0; // of what is heard now
    int last = 0, steepest = 0;
    uint32_t still = 0, gaps = 0;
};

// HOURS=240 in the environment makes it ten days.
TEST(sound_buffer, lives_through_days_of_random_lines) {
    const char* const hours = std::getenv("HOURS");
    const double end = (hours ? std::atof(hours) : 4) * 3600 * 1000;
    line_t line(1);
    double latest = 0;
    while (line.now < end) {
        const auto any = [&](double least, double most) {
            return std::uniform_real_distribution(least, most)(line.random);
        };
        line.clock_error = any(-300e-6, 300e-6);
        line.varies = line.random() % 3 ? any(0, 150) : 0;
        line.step = 5 * static_cast<double>(1 + line.random() % 4);
        if (line.random() % 2)
            line.stalled_until = line.now + any(0, 5000);
        line.run(std::max(0.0, line.stalled_until - line.now));
        line.run(10000);
        line.gaps = 0;
        for (const double until = line.now + any(1000, 600000); line.now < until;) {
            line.tick();
            latest = std::max(latest, line.delay - line.varies - line.step);
        }
        EXPECT_EQ(line.gaps, 0u) << line.now / 1000 << " s, varies " << line.varies << ", step " << line.step;
    }
    EXPECT_LT(latest, 20 + 10 + 50); // a frame, what it keeps to spare, and a surplus that may go slowly
    EXPECT_LT(line.steepest, 1.25 * loud * 2 * std::numbers::pi * tone / rate); // else it clicks
}

// As a line that has lost a packet sends it again, and all that follows waits.
TEST(sound_buffer, plays_on_while_a_frame_is_late) {
    line_t line(1);
    line.run(1000);
    line.gaps = 0;
    for (int late_ms = 10; late_ms <= 80; late_ms += 10) {
        line.stalled_until = line.now + late_ms;
        line.run(20000);
    }
    EXPECT_EQ(line.gaps, 0u);
    EXPECT_LT(line.steepest, 1.25 * loud * 2 * std::numbers::pi * tone / rate);
    EXPECT_LT(line.delay, 70);
}

// As when a window opens: nobody may miss it, however long the loudspeaker has been asleep.
TEST(sound_buffer, plays_a_short_sound_whole) {
    for (const int asleep_ms : {0, 100, 180, 300, 600}) {
        sound_buffer_t buffer(rate);
        uint32_t heard = 0;
        double now = 0;
        for (int frames = 0; frames < 50; ++frames, now += 20) {
            const int16_t value = frames < 5 ? 8000 : 0;
            if (frames < 30) // half a second of silence follows
                buffer.put(std::vector<sound_sample_t>(frame, {value, value}), now);
            std::vector<sound_sample_t> out(frame);
            if (now >= asleep_ms)
                buffer.take(out, now + 1);
            heard += static_cast<uint32_t>(
                std::ranges::count_if(out, [](auto sample) { return sample.left > 4000; }));
        }
        EXPECT_NEAR(heard, 5 * frame, frame / 4) << asleep_ms;
    }
}

// The silence behind a sound isn't sent for long. That its end brings nothing more makes no line a bad one.
TEST(sound_buffer, begins_each_sound_as_soon_as_the_first) {
    sound_buffer_t buffer(rate);
    for (double start = 0; start < 60'000; start += 1000) {
        double heard = 1000;
        for (double at = 0; at < 1000; at += 10) {
            const int16_t value = at < 300 ? 8000 : 0;
            if (at < 800 && std::fmod(at, 20) == 0)
                buffer.put(std::vector<sound_sample_t>(frame, {value, value}), start + at);
            if (start == 0 && at < 400) // the loudspeaker is still asleep
                continue;
            std::vector<sound_sample_t> out(frame / 2);
            buffer.take(out, start + at + 1);
            if (out.back().left > 4000)
                heard = std::min(heard, at);
        }
        EXPECT_LE(heard, start == 0 ? 400 : 50) << start / 1000;
    }
}

// Clicks, and short words: none of them is long enough to tell what the line needs.
TEST(sound_buffer, forgets_a_stall_though_all_sounds_are_short) {
    sound_buffer_t buffer(rate);
    double heard = 0;
    for (double start = 0; start < 60'000; start += 2000) {
        heard = 2000;
        for (double at = 0; at < 2000; at += 10) {
            const int16_t value = at < 300 ? 8000 : 0;
            const bool is_stalled = start == 4000 && at < 280;
            if (at < 800 && std::fmod(at, 20) == 0 && !is_stalled) {
                const size_t frames = start == 4000 && at == 280 ? 15 : 1;
                buffer.put(std::vector<sound_sample_t>(frame * frames, {value, value}), start + at);
            }
            std::vector<sound_sample_t> out(frame / 2);
            buffer.take(out, start + at + 1);
            if (out.back().left > 4000)
                heard = std::min(heard, at);
        }
    }
    EXPECT_LE(heard, 60);
}

// Whoever has paused a film hears it go on with its picture.
TEST(sound_buffer, begins_at_once_after_a_pause) {
    sound_buffer_t buffer(rate);
    double heard = 5000;
    for (double at = 0; at < 4000; at += 10) {
        const bool is_paused = at >= 2000 && at < 3000;
        if (at == 3000)
            buffer.begin_anew();
        if (!is_paused && std::fmod(at, 20) == 0)
            buffer.put(std::vector<sound_sample_t>(frame, {8000, 8000}), at);
        std::vector<sound_sample_t> out(frame / 2);
        buffer.take(out, at + 1);
        if (at >= 3000 && out.back().left > 4000)
            heard = std::min(heard, at);
    }
    EXPECT_LE(heard, 3050);
}

} // namespace
} // namespace app
