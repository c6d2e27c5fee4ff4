/*
 * Drives the exchange from both ends and compares pixels: a simulated screen submits frames to a
 * producer, and viewers rebuild them from nothing but the blocks that consumers report as changed
 * or moved. The screen writes again into buffers that nobody shares any more, so a missing mark or
 * a buffer given back too early shows as wrong pixels. The first test runs its consumers on
 * threads of their own with random pauses; the others stay on one thread and check exact
 * callbacks, marks and displacements.
 */
#include "display/frame_exchange.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "base/system/clocks.h"
#include "base/threads/locks.h"
#include "display/test_pictures.h"

namespace app {
namespace {

// What another computer shows. It gets the pixels of the blocks that have changed and not moved, and copies
// the moved ones from its own last picture.
class viewer_t {
public:
    // The last picture stays whole until the new one is done. Moved blocks may come from places
    // that other blocks of this frame overwrite, so copying within a single surface could read
    // pixels that are new already.
    void take(const frame_consumer_t& consumer) {
        const surface_t& frame = consumer.frame();
        if (!next_.has_shape_of(frame))
            next_ = surface_t(frame.size(), frame.format());
        next_.copy_pixels(picture_);
        block_map_t sent = consumer.changed();
        for (uint32_t y = 0; y < sent.rows(); ++y) {
            for (uint32_t x = 0; x < sent.columns(); ++x) {
                if (!consumer.moved().row(y)[x])
                    continue;
                sent.row(y)[x] = 0;
                ++moved_blocks_;
                const point_t corner = {static_cast<int32_t>(x) * block_size,
                                        static_cast<int32_t>(y) * block_size};
                // With a displacement of {0, -90} the content went up by 90, so a block at {0,
                // 160} is read from {0, 250}.
                const rect_t source(corner - consumer.displacement(), extent_t{block_size, block_size});
                next_.copy_rect(picture_, source, corner);
            }
        }
        next_.copy_blocks(frame, sent);
        std::swap(picture_, next_);
    }

    const surface_t& picture() const { return picture_; }
    uint64_t moved_blocks() const { return moved_blocks_; }

private:
    surface_t picture_;
    surface_t next_;
    uint64_t moved_blocks_ = 0;
};

// A screen on which things happen, and a capture that copies into its buffers only what has changed.
class busy_screen_t {
public:
    busy_screen_t(frame_producer_t& producer, uint32_t seed) : producer_(producer), random_(seed) {
        resize();
    }

    // The frame's number stands in its first pixel.
    void capture(uint32_t number) {
        change();
        // Stamped after the change, which may redraw this pixel or replace the whole screen. As
        // each number differs from the last, no frame counts as unchanged, and each one is
        // announced.
        std::memcpy(screen_.pixel(0, 0), &number, sizeof(number));
        damage_.mark_rect({0, 0, 1, 1});

        buffer_t* free = nullptr;
        for (buffer_t& buffer : buffers_) {
            if (!buffer.surface.is_shared())
                free = &buffer;
        }
        if (!free) {
            free = &buffers_.emplace_back(
                buffer_t{surface_t(screen_.size(), screen_.format()), block_map_t(screen_.size())});
            free->missed.fill();
        }
        // A buffer last filled for frame 5 and free again for frame 8 lacks the changes of 6 and 7
        // as well as those of 8.
        free->missed.merge(damage_);
        free->surface.copy_blocks(screen_, free->missed);
        free->missed.clear();
        // One time in four the exchange gets no damage and has to look at all blocks itself.
        const block_map_t& changed = producer_.submit(free->surface, random_() % 4 ? &damage_ : nullptr);
        // What really changed is enough for the others: a block that was damaged but isn't marked
        // here has the same pixels as before.
        for (buffer_t& buffer : buffers_) {
            if (&buffer != free)
                buffer.missed.merge(changed);
        }
        damage_.clear();
    }
    const surface_t& screen() const { return screen_; }
    size_t buffer_count() const { return buffers_.size(); }

private:
    struct buffer_t {
        surface_t surface;
        block_map_t missed; // since it was filled
    };

    int32_t below(int32_t n) { return static_cast<int32_t>(random_() % static_cast<uint32_t>(n)); }
    void resize() {
        const extent_t size = {200 + below(300), 200 + below(200)};
        screen_ = noise_surface(size, pixel_format_t::x8r8g8b8, random_());
        before_ = copy_of(screen_);
        damage_ = block_map_t(size);
        damage_.fill();
        buffers_.clear();
        // At least 132 high, since 200 - 19 - 49 = 132, so a scroll by 60 lines at most leaves
        // part of the page in view.
        page_ = {10 + below(40), 10 + below(40), size.width - below(20), size.height - below(20)};
    }
    void change() {
        const uint32_t what = random_() % 64;
        if (what == 0) {
            resize();
        } else if (what < 40) { // a page scrolls, back and forth
            // About half of the scrolls are remembered, and the next scroll then undoes them
            // exactly. Otherwise it goes 12 to 60 lines, down for an odd number and up for an even
            // one.
            const int32_t lines = scrolled_ ? -scrolled_ : (1 + below(5)) * (what % 2 ? 12 : -12);
            scrolled_ = random_() % 2 ? 0 : lines;
            before_.copy_pixels(screen_);
            // With a page from 10 to 190 and lines = -24, the shifted page is -14 to 166, cut to
            // 10 to 166; shifted back, 34 to 190 is the source. The strip from 166 to 190 gets new
            // content.
            rect_t kept = page_;
            kept.offset(0, lines);
            rect_intersect(kept, page_, &kept);
            kept.offset(0, -lines);
            screen_.copy_rect(before_, kept, kept.top_left() + point_t{0, lines});
            draw(lines > 0 ? rect_t{page_.left, page_.top, page_.right, page_.top + lines}
                           : rect_t{page_.left, page_.bottom + lines, page_.right, page_.bottom});
            damage_.mark_rect(page_);
        } else { // a window opens, or a word is typed
            const extent_t size = what < 48 ? extent_t{100, 80} : extent_t{30, 10};
            draw({point_t{below(screen_.width() - size.width), below(screen_.height() - size.height)}, size});
        }
    }
    void draw(const rect_t& area) {
        draw_noise(screen_, area, random_);
        damage_.mark_rect(area);
    }

    frame_producer_t& producer_;
    std::mt19937 random_;
    surface_t screen_;
    surface_t before_;
    block_map_t damage_;
    rect_t page_;
    int32_t scrolled_ = 0;
    std::vector<buffer_t> buffers_;
};

// The consumers differ in pace: number 0 never sleeps, the others sleep for less than 3, 6, 9 and
// 12 ms before a fetch, and the last two also leave at random and come back with an empty viewer.
TEST(frame_exchange, every_consumer_can_rebuild_the_newest_picture_from_changed_and_moved_blocks) {
    constexpr uint32_t frames = 200;
    constexpr int consumers = 5;
    const uint32_t seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::atomic<uint32_t> published = 0;
    frame_producer_t producer("screen");
    busy_screen_t screen(producer, seed);

    const auto consume = [&](uint32_t index) {
        std::mt19937 random(seed + index);
        uint32_t seen = 0;
        while (seen < frames) { // one life after the other
            // Declared before the consumer and so destroyed after it: the callback may post to it
            // until the consumer's destructor has returned.
            semaphore_t news;
            viewer_t viewer;
            const auto consumer = producer.create_consumer([&] { news.post(); });
            consumer->want_frames(true);
            do {
                news.wait();
                if (index > 0) // the first one takes all that it can get
                    std::this_thread::sleep_for(std::chrono::microseconds(random() % (index * 3000)));
                // Read before the fetch. The number is published after submit(), so the fetched
                // frame can't be older than it; read afterwards, it could already be ahead.
                const uint32_t at_least = published;
                if (!consumer->fetch())
                    continue;
                std::memcpy(&seen, consumer->frame().pixel(0, 0), sizeof(seen));
                ASSERT_GE(seen, at_least);
                viewer.take(*consumer);
                ASSERT_TRUE(equal_pixels(viewer.picture(), consumer->frame())) << "frame " << seen;
                // Frames that come in between aren't announced, but switching on again calls at
                // once for the frame that is there, so the next wait returns.
                if (random() % 16 == 0) {
                    consumer->want_frames(false);
                    consumer->want_frames(true);
                }
            } while (seen < frames && (index < 3 || random() % 16 != 0));
            if (seen == frames) {
                EXPECT_TRUE(equal_pixels(viewer.picture(), screen.screen()));
            }
        }
    };
    std::vector<std::thread> threads;
    for (uint32_t i = 0; i < consumers; ++i)
        threads.emplace_back(consume, i);
    for (uint32_t number = 1; number <= frames; ++number) {
        screen.capture(number);
        published = number;
    }
    for (std::thread& thread : threads)
        thread.join();
    // Each consumer may hold two while it moves on. One is the newest, and one is filled.
    EXPECT_LE(screen.buffer_count(), 2 * consumers + 2u);
    EXPECT_FALSE(producer.is_used());
}

TEST(frame_exchange, each_frame_that_a_consumer_has_not_had_is_new) {
    frame_producer_t producer("left monitor");
    surface_t picture = noise_surface({100, 100});
    producer.submit(picture);

    // Who joins a still screen sees it at once.
    int calls = 0;
    const auto consumer = producer.create_consumer([&] { ++calls; });
    EXPECT_STREQ(consumer->name().c_str(), "left monitor");
    EXPECT_EQ(calls, 0);
    consumer->want_frames(true);
    EXPECT_EQ(calls, 1);
    ASSERT_TRUE(consumer->fetch());
    EXPECT_TRUE(equal_pixels(consumer->frame(), picture));
    EXPECT_EQ(std::count(consumer->changed().marks().begin(), consumer->changed().marks().end(), 0), 0);
    EXPECT_FALSE(consumer->fetch());

    // The same picture once more is no news.
    const surface_t same = copy_of(picture);
    EXPECT_FALSE(producer.submit(same).is_marked());
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(consumer->fetch());
    EXPECT_FALSE(same.is_shared());

    // Changes add up until they are fetched.
    for (const point_t pixel : {point_t{0, 0}, point_t{99, 0}, point_t{50, 99}}) {
        // The surface submitted last is still shared, so the next change goes to a copy.
        picture = copy_of(picture);
        *picture.pixel(pixel.x, pixel.y) ^= 1;
        EXPECT_TRUE(producer.submit(picture).is_marked());
    }
    EXPECT_EQ(calls, 4);
    consumer->want_frames(true); // as before
    EXPECT_EQ(calls, 4);
    ASSERT_TRUE(consumer->fetch());
    const block_map_t& changed = consumer->changed();
    EXPECT_EQ(changed.marks().size() - std::count(changed.marks().begin(), changed.marks().end(), 0), 3u);
    EXPECT_TRUE(changed.row(0)[0] && changed.row(0)[6] && changed.row(6)[3]);

    // Another size, then the old one again: between the two fetches it was there and everything is new.
    producer.submit(noise_surface({120, 90}));
    producer.submit(picture);
    ASSERT_TRUE(consumer->fetch());
    EXPECT_EQ(std::count(consumer->changed().marks().begin(), consumer->changed().marks().end(), 0), 0);

    consumer->want_frames(false);
    producer.submit(noise_surface({100, 100}, pixel_format_t::x8r8g8b8, 2));
    // Four so far, then one for the other size and one for the return to the old; the last frame
    // came after switching off.
    EXPECT_EQ(calls, 6);
    EXPECT_TRUE(consumer->fetch()); // it may still look
}

TEST(frame_exchange, content_that_moved_away_and_back_has_not_moved) {
    frame_producer_t producer("screen");
    const auto consumer = producer.create_consumer();
    viewer_t viewer;
    const surface_t page = noise_surface({400, 400});
    // What the page leaves free is noise seeded by the position, so it doesn't move along with the
    // page, while the same position gives the same picture again.
    const auto show = [&](int32_t scrolled) {
        surface_t picture = noise_surface(page.size(), page.format(), 100 + scrolled);
        picture.copy_rect(page, rect_t(page.size()), {0, scrolled});
        producer.submit(picture);
    };
    const auto fetch = [&] {
        EXPECT_TRUE(consumer->fetch());
        viewer.take(*consumer);
        EXPECT_TRUE(equal_pixels(viewer.picture(), consumer->frame()));
        return consumer->displacement();
    };
    show(0);
    EXPECT_EQ(fetch(), point_t());
    show(-30);
    show(-90);
    EXPECT_EQ(fetch(), (point_t{0, -90}));
    // The viewer's picture would be right too if all blocks were sent, so this makes sure that
    // moves were found.
    EXPECT_GT(viewer.moved_blocks(), 300u);
    show(-50);
    show(-90);
    // 40 down and 40 up cancel out, and the picture is the one that the consumer had.
    EXPECT_EQ(fetch(), point_t());
    EXPECT_FALSE(consumer->moved().is_marked());
}

TEST(frame_exchange, the_capture_knows_who_wants_frames_and_the_consumers_when_it_ends) {
    int changes = 0;
    int calls = 0;
    auto producer = std::make_unique<frame_producer_t>("screen", [&] { ++changes; });
    EXPECT_FALSE(producer->is_used());
    const auto consumer = producer->create_consumer([&] { ++calls; });
    EXPECT_EQ(changes, 1);
    EXPECT_TRUE(producer->is_used());
    EXPECT_FALSE(producer->has_consumers());
    consumer->want_frames(true);
    consumer->want_frames(true);
    EXPECT_EQ(changes, 2);
    EXPECT_TRUE(producer->has_consumers());
    producer->create_consumer(); // it goes at once
    // One for coming and one for going.
    EXPECT_EQ(changes, 4);
    EXPECT_FALSE(consumer->fetch()); // there is no frame yet
    EXPECT_FALSE(consumer->frame().has_pixels());

    producer.reset();
    // No frame was ever submitted, so the only call is for the end.
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(consumer->is_live());
    consumer->want_frames(false);
    EXPECT_EQ(changes, 4);
}

TEST(frame_exchange, counts_the_changes_of_frames_that_nobody_fetched) {
    frame_producer_t producer("screen");
    const auto consumer = producer.create_consumer();
    EXPECT_EQ(consumer->change_rates().columns(), 0u);
    surface_t picture = noise_surface({128, 64});
    for (int i = 0; i < 50; ++i) {
        picture = copy_of(picture);
        ++*picture.pixel(70, 5);
        producer.submit(picture);
    }
    change_rate_map_t rates = consumer->change_rates();
    // Pretends that ten seconds have gone by, without waiting: 50 changes give about 5 a second
    // where pixel 70 lies, and the first frame alone gives 0.1 beside it.
    rates.end_period(monotonic_ms() + 10000);
    EXPECT_NEAR(rates.value(1, 0), 5, 1);
    EXPECT_NEAR(rates.value(0, 0), 0.1, 0.02); // the first frame
}

} // namespace
} // namespace app
