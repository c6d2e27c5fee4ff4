/*
 * Tests the way of a screen from its drawing to the viewer's picture, with the real sender and
 * receiver and only the line between them played by the test. A change drawn on a desktop_t goes
 * through its frame producer to screen_sender_t, which works on the pool; the records come to
 * viewer_t as bytes, and its thread reads them and hands them to screen_receiver_t. The tests then
 * wait until the picture the viewer holds equals the drawn one, pixel by pixel. Words back to the
 * sender, a frame shown or a reset wanted, go through callbacks that each test may set. The last
 * test needs none of this and checks the two pointer caches against each other.
 */
#include <gtest/gtest.h>

#include <deque>
#include <thread>

#include "base/bytes/reader.h"
#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "base/threads/test_rest.h"
#include "display/screen_capture.h"
#include "display/screen_receiver.h"
#include "display/screen_sender.h"
#include "display/test_pictures.h"
#include "protocol/registry.h"

namespace app {
namespace {

// Two monitors without an X server: the test draws them.
class desktop_t {
public:
    desktop_t() {
        set_size(0, {300, 200});
        set_size(1, {200, 150});
    }

    std::unique_ptr<frame_consumer_t> open(const string_t& name, callable_t<void()> notify) {
        for (const auto& monitor : monitors_) {
            if (monitor->name == name)
                return monitor->producer.create_consumer(std::move(notify));
        }
        // A name that belongs to no monitor gives no consumer.
        return nullptr;
    }
    // The monitors stand side by side, each 1000 to the right of the one before: the first at x =
    // 0, the second at x = 1000. No test makes one wider than 400, so they don't overlap.
    screen_layout_t layout() const {
        std::vector<monitor_t> monitors;
        for (const auto& monitor : monitors_)
            monitors.push_back(
                {.name = monitor->name,
                 .rect = rect_t({static_cast<int32_t>(monitors.size()) * 1000, 0}, monitor->picture.size())});
        return screen_layout_t(std::move(monitors));
    }
    const surface_t& picture(size_t index) const { return monitors_[index]->picture; }

    // Also makes the monitor the first time it is called for an index, which is why the
    // constructor needs no more than two calls. The new picture is all new noise, so nothing of
    // the old one can pass for it.
    void set_size(size_t index, extent_t size) {
        auto& monitor = monitors_[index];
        if (!monitor)
            monitor = std::make_unique<drawn_monitor_t>(string_t(index ? "second" : "first"));
        monitor->picture = noise_surface(size, pixel_format_t::x8r8g8b8, random());
        monitor->producer.submit(monitor->picture);
    }
    void draw(size_t index, const rect_t& area) {
        drawn_monitor_t& monitor = *monitors_[index];
        // The picture from before has been submitted and may still be in use on a worker, so the
        // drawing goes into a copy.
        monitor.picture = copy_of(monitor.picture);
        rect_t inside;
        // The area may lie partly or wholly outside, since the random test draws without regard to
        // the size. Where nothing is left of it, an unchanged picture is submitted, which is a
        // case for the sender too.
        if (rect_intersect(area, rect_t(monitor.picture.size()), &inside))
            draw_noise(monitor.picture, inside, random);
        monitor.producer.submit(monitor.picture);
    }

    std::mt19937 random{1};

private:
    struct drawn_monitor_t {
        explicit drawn_monitor_t(const string_t& n) : name(n), producer(n) {}
        string_t name;
        frame_producer_t producer;
        surface_t picture;
    };
    std::array<std::unique_ptr<drawn_monitor_t>, 2> monitors_;
};

// The line between sender and viewer, and the viewer, who has a thread of his own.
class viewer_t : public screen_output_t, screen_receiver_listener_t {
public:
    // The registry must know each type before a record of it can be read. The thread starts last,
    // because run() uses the records, the receiver and the mutex from its first moment.
    explicit viewer_t(worker_pool_t* pool = nullptr) : receiver_(pool, *this, true) {
        records_.set<peer::monitors_t>();
        records_.set<peer::format_t>();
        records_.set<peer::batch_t>();
        records_.set<peer::cursor_t>();
        records_.set<peer::stream_control_t>();
        records_.set<peer::monitor_t>();
        thread_ = std::thread(&viewer_t::run, this);
    }
    // The flag is set under the mutex, so that run() can't miss it between its check and its
    // sleep. Records that still wait are dropped. The join comes before any member goes, since the
    // thread uses them all.
    ~viewer_t() override {
        {
            const std::lock_guard guard(mutex_);
            is_ending_ = true;
        }
        changed_.notify_all();
        thread_.join();
    }

    // Called by the sender, on the threads of the pool. The record is turned into bytes at once,
    // so the viewer shares no objects with the sender and damage can be done to the bytes as on a
    // real line. Only the queue needs the lock, not the writing.
    void send(const peer::record_t& record) override {
        byte_fifo_t bytes;
        byte_writer_be_t writer(bytes);
        prot_write_typed(record, writer);
        const std::lock_guard guard(mutex_);
        ++sent;
        line_.emplace_back(bytes.unread());
        most_waiting = std::max(most_waiting.load(), line_.size());
        changed_.notify_all();
    }
    // What waits in line_ isn't told here. A test that wants to hold the sender back does so by
    // set_line_full() or set_shown(), and looks at most_waiting for the length of the queue.
    uint32_t pending_output() const override { return 0; }

    // Whether what the viewer sees becomes this picture.
    bool comes_to_see(uint8_t monitor, const surface_t& picture) {
        // Pictures on the way to the wanted one do no harm: the condition is checked again after
        // each record. The caller must not draw meanwhile, as the picture is taken by reference.
        // The three minutes only bound a failure.
        std::unique_lock lock(mutex_);
        return changed_.wait_for(
            lock, std::chrono::minutes(3), [&] { return sees_under_lock(monitor, picture); });
    }
    // Answers for this moment, without waiting, for a caller whose wanted picture itself changes.
    bool sees(uint8_t monitor, const surface_t& picture) {
        const std::lock_guard guard(mutex_);
        return sees_under_lock(monitor, picture);
    }
    ref_ptr<cursor_shape_t> last_pointer() {
        const std::lock_guard guard(mutex_);
        return pointer_;
    }

    // Counts records, not frames.
    std::atomic<uint32_t> sent = 0;
    std::atomic<uint32_t> damage_every = 0; // one record of so many is cut, changed or left out
    std::atomic<uint32_t> resets = 0;
    std::atomic<bool> is_broken = false;
    callable_t<void()> on_reset_wanted;
    callable_t<void(uint8_t)> on_frame_shown;
    std::atomic<uint32_t> frame_ms = 0; // that he needs for each
    std::atomic<size_t> most_waiting = 0;
    std::atomic<int> monitor_count = 0;

private:
    // The mutex must be held. An empty line isn't enough: the last record may have been taken from
    // it and still be at work on the picture, which is what is_busy_ tells. Until a first picture
    // has come, the entry is null and the answer is false.
    bool sees_under_lock(uint8_t monitor, const surface_t& picture) {
        const auto& seen = pictures_[monitor];
        return line_.empty() && !is_busy_ && monitor_ == monitor && seen &&
               equal_pixels(seen->shown(), picture);
    }

    void run() {
        std::unique_lock lock(mutex_);
        for (;;) {
            changed_.wait(lock, [&] { return is_ending_ || !line_.empty(); });
            if (is_ending_)
                return;
            blob_t bytes = line_.front();
            line_.pop_front();
            // Set before the lock is let go, so that nobody finds the line empty and takes the
            // picture for finished. The lock must be free during the work, because the listener's
            // methods below take it themselves and send() must be able to add records.
            is_busy_ = true;
            lock.unlock();
            if (damage_every && random_() % damage_every == 0)
                bytes = damaged(bytes);
            byte_reader_be_t reader(bytes);
            reader.share(bytes);
            // A record that was left out is an empty blob here. It is passed over in silence, like
            // one that gives null when read, so only the receiver can notice the gap, by what
            // comes later.
            const ref_ptr<packet_t> record = bytes.is_empty() ? nullptr : records_.read(reader);
            if (record)
                receive(record);
            lock.lock();
            is_busy_ = false;
            // Wakes those in comes_to_see(), for whom the line may now be empty and the picture
            // the right one.
            changed_.notify_all();
        }
    }
    void receive(const ref_ptr<packet_t>& record) {
        if (const auto monitors = packet_cast<peer::monitors_t>(record))
            receiver_.handle(monitors);
        if (const auto format = packet_cast<peer::format_t>(record))
            receiver_.handle(format);
        if (const auto batch = packet_cast<peer::batch_t>(record))
            receiver_.handle(batch);
        if (const auto cursor = packet_cast<peer::cursor_t>(record))
            receiver_.handle(cursor);
        if (const auto control = packet_cast<peer::stream_control_t>(record))
            receiver_.handle(control);
    }
    // Loses the record, cuts its end off or changes one byte, each about as often. There must be
    // at least one byte, as the place is a remainder by the size; for 10 bytes it is 0 to 9, so a
    // cut always takes something away.
    blob_t damaged(const blob_t& bytes) {
        const auto anywhere = [&] { return static_cast<uint32_t>(random_()) % bytes.size(); };
        switch (random_() % 3) {
        case 0:
            return {};
        case 1:
            return bytes.slice(0, anywhere());
        default:
            const blob_t changed(bytes.bytes());
            // The value is 1 to 255 and never 0, so the byte surely becomes another one.
            const_cast<uint8_t*>(changed.data())[anywhere()] ^= static_cast<uint8_t>(1 + random_() % 255);
            return changed;
        }
    }

    void on_monitors(const peer::monitors_t& monitors) override {
        monitor_count = static_cast<int>(monitors.monitors.count());
    }
    void on_monitor(uint8_t monitor, const ref_ptr<remote_picture_t>& picture) override {
        const std::lock_guard guard(mutex_);
        pictures_[monitor] = picture;
    }
    void on_picture(uint8_t monitor) override {
        const std::lock_guard guard(mutex_);
        monitor_ = monitor;
    }
    // The number is passed on only after the sleep, so the sender hears of each frame as late as a
    // slow viewer would tell it. The mutex isn't taken, so more records can queue up meanwhile.
    void on_shown(uint8_t number) override {
        sleep_ms(frame_ms);
        if (on_frame_shown)
            on_frame_shown(number);
    }
    void on_paused(bool) override {}
    void on_pointer(const ref_ptr<cursor_shape_t>& shape) override {
        const std::lock_guard guard(mutex_);
        pointer_ = shape;
    }
    // The callback must be set before anything is sent; the fixture does so in its constructor.
    void request_reset() override {
        ++resets;
        on_reset_wanted();
    }
    void on_broken() override { is_broken = true; }

    prot_registry_t records_;
    screen_receiver_t receiver_;
    // Used only on the viewer's own thread, so it needs no lock.
    std::minstd_rand random_;

    std::mutex mutex_; // guards:
    std::condition_variable changed_;
    std::deque<blob_t> line_;
    bool is_busy_ = false;
    bool is_ending_ = false;
    std::map<uint8_t, ref_ptr<remote_picture_t>> pictures_;
    // The value at first equals no uint8_t, so no monitor counts as seen before on_picture().
    int monitor_ = -1;
    ref_ptr<cursor_shape_t> pointer_;

    std::thread thread_;
};

// The members' order matters: the sender refers to the pool, the viewer and the desktop, so it is
// made last and destroyed first. It starts without a layout and switched off, and each test gives
// it both.
class screen_stream : public testing::Test {
protected:
    screen_stream() {
        log_set_file_path("/dev/null");
        pool.start();
        viewer.on_reset_wanted = [this] { sender.request_reset(); };
        // Level 9 with lossless is exact, which the tests need because they compare pixels for
        // equality.
        sender.set_level(9, true);
        sender.set_lossless(true);
    }
    // The workers end before any member is destroyed.
    ~screen_stream() override { pool.stop(); }

    worker_pool_t pool{3};
    desktop_t desktop;
    viewer_t viewer{&pool};
    screen_sender_t sender{pool, viewer, [this](const string_t& name, callable_t<void()> notify) {
                               return desktop.open(name, std::move(notify));
                           }};
};

TEST_F(screen_stream, shows_what_is_on_the_monitor_that_was_chosen) {
    sender.set_layout(desktop.layout());
    sender.set_enabled(true);
    EXPECT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    EXPECT_EQ(viewer.monitor_count, 2);
    EXPECT_EQ(sender.monitor().name, "first");

    // There are only the indices 0 and 1.
    EXPECT_FALSE(sender.choose_monitor(2));
    EXPECT_TRUE(sender.choose_monitor(1));
    EXPECT_TRUE(viewer.comes_to_see(1, desktop.picture(1)));
    desktop.draw(1, {10, 10, 90, 30});
    EXPECT_TRUE(viewer.comes_to_see(1, desktop.picture(1)));
    // No new layout is told to the sender here: the new size has to reach the viewer with the
    // frame alone.
    desktop.set_size(1, {333, 111});
    EXPECT_TRUE(viewer.comes_to_see(1, desktop.picture(1)));

    sender.choose_monitor(0);
    EXPECT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    sender.set_enabled(false);
}

TEST_F(screen_stream, waits_for_the_line_and_then_sends_the_newest_frame) {
    sender.set_layout(desktop.layout());
    sender.set_enabled(true);
    ASSERT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    sender.set_line_full(true);
    pool.broadcast([] {}); // a step that had begun may still send
    // Counted after the broadcast, so that what was sent by then doesn't count against the limits
    // below.
    const uint32_t sent = viewer.sent;
    for (int i = 0; i < 50; ++i)
        desktop.draw(0, {i, i, 100 + i, 50 + i});
    EXPECT_LE(viewer.sent, sent + 1);
    EXPECT_TRUE(comes_to_rest(100)); // until there is room
    sender.set_line_full(false);
    EXPECT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    // Fifty frames were drawn while the line was full, yet at most five records go out for them:
    // those in between are left out, not sent late.
    EXPECT_LE(viewer.sent, sent + 5);
}

// An old computer, say. He sees fewer pictures, but none of them late.
TEST_F(screen_stream, sends_fewer_frames_to_a_viewer_who_is_slow) {
    viewer.on_frame_shown = [&](uint8_t number) { sender.set_shown(number); };
    sender.set_layout(desktop.layout());
    sender.set_enabled(true);
    ASSERT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    viewer.frame_ms = 50;
    // The first picture came before the viewer was slow, and its records shouldn't count.
    viewer.most_waiting = 0;
    // A hundred changes 16 ms apart take at least 1.6 s. At 50 ms for each, the viewer can show
    // about 32 frames in that time, so the others must not be sent.
    for (int i = 0; i < 100; ++i) {
        desktop.draw(0, {0, 0, 64, 64});
        sleep_ms(16);
    }
    EXPECT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    EXPECT_LE(viewer.most_waiting, 8u); // else 60
    sender.set_enabled(false);
}

// As for a laptop that goes on over a mobile network. Nothing comes as soon as at first any more, however
// little is sent.
TEST_F(screen_stream, sends_no_less_where_the_way_becomes_longer) {
    std::atomic<uint32_t> way_ms = 0, frames = 0, told = 0;
    // Declared after the counters, so that it is destroyed before them: each jthread is joined
    // then, and until that moment it uses them.
    std::vector<std::jthread> words; // on their way back
    viewer.on_frame_shown = [&](uint8_t number) {
        ++frames;
        words.emplace_back([&, number] {
            sleep_ms(way_ms);
            sender.set_shown(number);
            ++told;
        });
    };
    // Draws one change and returns how many frames were shown until the viewer had it exactly. It
    // also waits until each report has arrived, so none from this change is still on its way when
    // the next is drawn. A report is counted in told only after set_shown() has returned.
    const auto frames_for_window = [&] {
        const uint32_t before = frames;
        desktop.draw(0, {0, 0, 128, 128});
        EXPECT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
        EXPECT_TRUE(eventually([&] { return told == frames; }));
        return frames - before;
    };
    sender.set_layout(desktop.layout());
    sender.set_enabled(true);
    ASSERT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    // One change while the reports come back without delay, before the way gets 200 ms longer.
    frames_for_window();
    way_ms = 200;
    for (int i = 0; i < 5; ++i) // at first it looks like a thin line
        frames_for_window();
    // Each try draws a change of its own, so the sender gets more reports to learn from until a
    // change goes out in fewer than five frames again.
    EXPECT_TRUE(eventually([&] { return frames_for_window() < 5; }));
    sender.set_enabled(false);
    // The callback uses variables of this test, but the viewer lives on after it, so the last
    // frame must be over before they go.
    EXPECT_TRUE(comes_to_rest(100));
}

// He tells nothing of what he couldn't read, for which the host would wait for five seconds.
TEST_F(screen_stream, begins_anew_at_once) {
    std::atomic<bool> tells = true;
    viewer.on_frame_shown = [&](uint8_t number) {
        if (tells)
            sender.set_shown(number);
    };
    sender.set_layout(desktop.layout());
    sender.set_enabled(true);
    ASSERT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    tells = false;
    // About 0.4 s of frames of which the sender hears nothing, so they are all still open for it
    // when the reset comes.
    for (int i = 0; i < 20; ++i) {
        desktop.draw(0, {0, 0, 64, 64});
        sleep_ms(20);
    }
    tells = true;
    const stopwatch_t time;
    sender.request_reset();
    EXPECT_TRUE(viewer.comes_to_see(0, desktop.picture(0)));
    // Three seconds in microseconds, which is less than the five that waiting for the missing
    // reports would take.
    EXPECT_LT(time.elapsed(), 3'000'000);
    sender.set_enabled(false);
    EXPECT_TRUE(comes_to_rest(100)); // until then, the viewer tells the sender
}

TEST_F(screen_stream, wakes_no_thread_while_the_screen_stands_still) {
    sender.set_lossless(false);
    sender.set_layout(desktop.layout());
    sender.set_enabled(true);
    for (int i = 0; i < 40; ++i) { // a video, which gets sharp in the end
        desktop.draw(0, {0, 0, 128, 64});
        sleep_ms(30);
    }
    // The sender is still switched on here: the rest must come from the screen standing still, not
    // from turning it off.
    EXPECT_TRUE(comes_to_rest(300));
}

// A real screen, from the program that draws it to the viewer.
TEST_F(screen_stream, shows_a_terminal_and_the_pointer_over_it) {
    test_desktop_t x({500, 300});
    x_dispatcher_t x11;
    screen_t screen(x11);
    screen_capture_t capture(screen);
    {
        // The fixture's own sender stays off and without a layout in this test, so the viewer's
        // pictures all come from this one. It has a scope of its own, so that it goes before the
        // capture it takes frames from.
        screen_sender_t real(pool, viewer, [&](const string_t& name, callable_t<void()> notify) {
            return capture.create_consumer(name, std::move(notify));
        });
        viewer.on_reset_wanted = [&] { real.request_reset(); };
        real.set_level(9, true);
        real.set_lossless(true);
        real.set_layout(screen.layout());
        real.set_enabled(true);
        const child_process_t terminal = x.start({"xterm", "-T", "terminal", "-e", "cat"});
        x.move(x.wait_for_window("terminal").center());
        x.type("Hello, is anybody there?");
        // What the terminal looks like isn't known beforehand, so a second consumer of the same
        // capture provides the picture to compare with.
        const auto witness = capture.create_consumer("");
        witness->want_frames(true);
        EXPECT_TRUE(eventually([&] {
            // Fetched anew at each try, as the screen may change between them. Before the first
            // frame there are no pixels, and nothing to compare.
            witness->fetch();
            return witness->frame().has_pixels() && viewer.sees(0, witness->frame());
        }));

        // The shape over the terminal is kept and sent only after the pointer has taken another
        // one beside it, at the last pixel of the 500 by 300 screen. So the viewer's shape is
        // checked against the one that was sent, not against the present one.
        const auto shape = capture_pointer(x11);
        ASSERT_TRUE(shape->image.has_pixels());
        x.run({"xsetroot", "-cursor_name", "watch"});
        x.move({499, 299}); // beside the terminal
        EXPECT_TRUE(eventually([&] { return capture_pointer(x11)->id != shape->id; }));
        real.send_pointer(shape);
        EXPECT_TRUE(eventually([&] {
            const auto seen = viewer.last_pointer();
            return seen && equal_pixels(seen->image, shape->image) && seen->hotspot == shape->hotspot;
        }));
    }
    // The sender that the callback referred to is gone, but the viewer runs on until the fixture
    // ends.
    viewer.on_reset_wanted = [] {};
}

TEST_F(screen_stream, shows_the_right_picture_one_reset_after_any_damage) {
    sender.set_layout(desktop.layout());
    sender.set_enabled(true);
    for (int life = 0; life < 30; ++life) {
        viewer.damage_every = 5;
        for (int i = 0; i < 10; ++i) {
            // At most 199, which gives the area from 199, 99 to 239, 139: always inside the 300 by
            // 200 monitor, so each drawing changes something.
            const auto at = static_cast<int32_t>(desktop.random() % 200);
            desktop.draw(0, {at, at / 2, at + 40, at / 2 + 40});
            std::this_thread::yield();
        }
        // First the damage ends, then the reset is asked for; the other way round, the new
        // beginning could be damaged in its turn.
        viewer.damage_every = 0;
        sender.request_reset(); // some damage can't be noticed
        ASSERT_TRUE(viewer.comes_to_see(0, desktop.picture(0))) << "life " << life;
    }
}

TEST_F(screen_stream, shows_the_right_picture_after_any_life) {
    // Gives 0 to n - 1; n must be above 0.
    const auto below = [&](int32_t n) {
        return static_cast<int32_t>(desktop.random() % static_cast<uint32_t>(n));
    };
    sender.set_layout(desktop.layout());
    for (int life = 0; life < 20; ++life) {
        for (int step = 0; step < 15; ++step) {
            // The values 8 to 11 go to the default, so about a third of the steps draw and the
            // others each have one chance in twelve.
            switch (below(12)) {
            case 0:
                sender.choose_monitor(static_cast<uint32_t>(below(2)));
                break;
            case 1:
                // The 1 keeps both sides above zero: 1 to 400 by 1 to 300.
                desktop.set_size(static_cast<size_t>(below(2)), {1 + below(400), 1 + below(300)});
                sender.set_layout(desktop.layout());
                break;
            case 2:
                sender.set_enabled(below(2));
                break;
            case 3:
                sender.set_level(static_cast<uint32_t>(below(10)), below(2));
                break;
            case 4:
                sender.set_lossless(below(2));
                break;
            case 5:
                sender.set_line_full(below(2));
                break;
            case 6:
                sender.request_reset();
                break;
            case 7:
                sleep_ms(static_cast<uint32_t>(below(10)));
                break;
            default:
                desktop.draw(static_cast<size_t>(below(2)),
                             rect_t({below(300), below(200)}, {below(200), below(200)}));
            }
        }
        // Whatever the steps have left behind, from here the sender must come to the exact picture
        // by itself. The level is set at once because nothing is drawn any more: a tile that
        // waited for its next change would stay blurred.
        sender.set_lossless(true);
        sender.set_level(9, true);
        sender.set_line_full(false);
        sender.set_enabled(true);
        // The steps may have chosen either monitor, so the sender is asked which one it is.
        const uint8_t monitor = sender.monitor().name == "first" ? 0 : 1;
        ASSERT_TRUE(viewer.comes_to_see(monitor, desktop.picture(monitor))) << "life " << life;
    }
    // Nothing was damaged on the way, so the viewer must never have had to ask for a new
    // beginning.
    EXPECT_EQ(viewer.resets, 0u);
}

TEST_F(screen_stream, sends_the_image_of_a_pointer_once) {
    const auto shape_of = [](uint32_t seed) {
        const auto shape = make_ref<cursor_shape_t>();
        shape->image = noise_surface({24, 16}, pixel_format_t::x8r8g8b8, seed);
        // The same seed gives the same image and so the same id. A shape made anew is therefore
        // one that the caches already know.
        shape->id = shape->image.hash();
        shape->hotspot = {3, static_cast<int32_t>(seed)};
        return shape;
    };
    // Each record that one cache packs is unpacked by the other, in the same order. The sender
    // leaves out an image because it counts on the receiver still having it, so both must throw
    // out the same ones.
    cursor_sender_cache_t sent;
    cursor_receiver_cache_t known;
    // The 65th makes room by the one that hasn't been used for longest: the second.
    for (uint32_t i = 0; i < 64; ++i)
        ASSERT_TRUE(known.unpack(*sent.pack(*shape_of(i))));
    // Using 0 makes it the newest, so 64 pushes out 1. Then 1 needs its image again and pushes out
    // 2, while 63 is still known and goes without.
    struct {
        uint32_t shape;
        bool has_image;
    } const cases[] = {{0, false}, {64, true}, {0, false}, {1, true}, {63, false}};
    for (const auto& [seed, has_image] : cases) {
        const auto shape = shape_of(seed);
        const auto record = sent.pack(*shape);
        EXPECT_EQ(record->image.is_set(), has_image) << seed;
        const auto seen = known.unpack(*record);
        ASSERT_TRUE(seen);
        EXPECT_TRUE(equal_pixels(seen->image, shape->image));
        EXPECT_EQ(seen->hotspot, shape->hotspot);
    }

    // A shape without an image is valid and stands for a pointer that can't be seen: the result is
    // a shape, not null, but has no pixels.
    const auto invisible = known.unpack(*sent.pack(cursor_shape_t()));
    ASSERT_TRUE(invisible);
    EXPECT_FALSE(invisible->image.has_pixels());

    const auto hostile = sent.pack(*shape_of(100));
    // The record now claims 65535 times 65535, over four billion pixels, with an image of 24 times
    // 16, which is 384. It has to be refused with null.
    hostile->width = hostile->height = 65535;
    EXPECT_FALSE(known.unpack(*hostile));
}

} // namespace
} // namespace app
