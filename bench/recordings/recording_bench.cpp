/* A recording, and the way back to any moment of it:

   record    how much processor time a session's records cost on their way to a file, beside a plain program
             that writes the same ones
   reach     from the first record of an hour of work to its last, beside decoding alone */

#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <condition_variable>
#include <ctime>
#include <mutex>

#include "base/files/file.h"
#include "base/files/test_support.h"
#include "base/system/clocks.h"
#include "base/system/memory.h"
#include "base/threads/strand.h"
#include "base/threads/worker_pool.h"
#include "display/picture_coder.h"
#include "display/screen_receiver.h"
#include "display/test_pictures.h"
#include "ipc/session_channel.h"
#include "recordings/recording_player.h"
#include "recordings/recording_queue.h"
#include "recordings/recording_reader.h"
#include "recordings/test_film.h"

namespace {

using namespace app;

// Counts the processor time of all threads of the process, so work that the queue does elsewhere
// is included, while sleeping or waiting for the disk costs next to nothing.
double processor_seconds() {
    timespec now;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

// --- Somebody writes for an hour: two pictures a second, of which most change a letter, and some the page.

const string_t& hour() {
    // Declared before path and kept until the program exits, so the film stays readable through
    // the whole run.
    static const scratch_dir_t folder;
    static const string_t path = [] {
        log_set_file_path("/dev/null");
        keep_freed_memory();
        pixel_kernels_init();
        constexpr extent_t size = {1280, 720};
        surface_t frame = noise_surface(size);
        for (int32_t y = 0; y < size.height; ++y)
            std::memset(frame.row(y), 230, static_cast<size_t>(frame.stride()));
        film_writer_t film(folder.path());
        peer::format_t format;
        format.width = static_cast<uint32_t>(size.width);
        format.height = static_cast<uint32_t>(size.height);
        film.add(0, format);
        picture_coder_t coder;
        coding_settings_t settings;
        const change_rate_map_t rates(size, 0);
        // A fixed seed, so each run of the program draws the same greys.
        std::mt19937 random(1);
        uint8_t number = 1;
        // 7200 pictures. One in sixty, at 0 ms, 30,000 ms and so on, redraws a page.
        for (uint64_t ms = 0; ms < 3600'000; ms += 500) {
            coder.tidy(ms);
            coder.begin(frame, settings);
            block_map_t changed(size);
            const bool is_page = ms % 30'000 == 0;
            // The writing moves 16 pixels right per picture, and 20 down after 70 of them. At
            // 36,000 ms it is at step 72, so x is 2 * 16 = 32 and y is 1 * 20 = 20. The lowest
            // line ends at 640 + 16 = 656, inside the picture; after 33 lines the writing starts
            // again at the top.
            const auto x = static_cast<int32_t>(ms / 500 % 70) * 16,
                       y = static_cast<int32_t>(ms / 35000 % 33) * 20;
            const rect_t area = is_page ? rect_t{100, 100, 1100, 600} : rect_t{x, y, x + 12, y + 16};
            // A page gets a grey on one line in three, a letter on each of its 16 lines. The
            // values stay below 200, darker than the ground of 230.
            for (int32_t line = area.top; line < area.bottom; line += is_page ? 3 : 1)
                std::memset(frame.pixel(area.left, line),
                            static_cast<int>(random() % 200),
                            static_cast<size_t>(area.width()) * 4);
            changed.mark_rect(area);
            for (const auto& batch : coder.code({frame, changed, block_map_t(size), {}, rates}, ms)) {
                // All batches of one picture share its number, which wraps from 255 to 0.
                batch->number = number;
                film.add(ms, *batch);
            }
            ++number;
        }
        // The writer is destroyed as this returns, before a caller can open the path.
        return folder / "film 0.kelvane";
    }();
    return path;
}

// The film's records as raw bytes, read once and kept in memory, so that neither way of writing is
// charged for reading them.
const std::vector<blob_t>& records() {
    static const std::vector<blob_t> all = [] {
        std::vector<blob_t> found;
        recording_reader_t reader;
        (void)reader.open(hour());
        while (const auto record = reader.next())
            found.push_back(record->bytes);
        return found;
    }();
    return all;
}

// --- Writing

void record_ours(benchmark::State& state) {
    // Builds the film before the clock starts; otherwise the first iteration would pay for it.
    records();
    const scratch_dir_t folder;
    for (auto _ : state) {
        const double begin = processor_seconds();
        // Declared outside the queue's block, since the callback may come after the queue is gone.
        std::atomic<bool> is_over = false;
        {
            recording_queue_t queue({.folder = folder.path(), .name = "a", .header = {}},
                                    [&] { is_over = true; });
            for (const blob_t& record : records()) {
                // A refused record is offered again after a millisecond, before the next one, so
                // the order holds and none is skipped.
                while (!queue.add({.size = record.size()}, record))
                    sleep_ms(1);
            }
        }
        while (!is_over)
            sleep_ms(1);
        state.SetIterationTime(processor_seconds() - begin);
    }
}

void record_plain(benchmark::State& state) {
    records();
    const scratch_dir_t folder;
    for (auto _ : state) {
        const double begin = processor_seconds();
        // Truncated in each iteration, so the file starts empty.
        const fd_handle_t file(open((folder / "plain").c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600));
        for (const blob_t& record : records())
            write_fully(file.fd(), record);
        fdatasync(file.fd());
        state.SetIterationTime(processor_seconds() - begin);
    }
}

// --- Reaching

class screen_t : screen_receiver_listener_t {
public:
    // Feeds a screen_receiver_t and ignores what it reports, since the benchmarks need just the
    // decoding.
    explicit screen_t(worker_pool_t* pool) : receiver_(pool, *this, false) {}
    void handle(const auto& record) { receiver_.handle(record); }

private:
    void on_monitors(const peer::monitors_t& /*monitors*/) override {}
    void on_monitor(uint8_t /*monitor*/, const ref_ptr<remote_picture_t>& /*picture*/) override {}
    void on_picture(uint8_t /*monitor*/) override {}
    void on_paused(bool /*is_paused*/) override {}
    void on_pointer(const ref_ptr<cursor_shape_t>& /*shape*/) override {}
    void request_reset() override {}
    void on_broken() override {}
    screen_receiver_t receiver_;
};

void reach_ours(benchmark::State& state) {
    records();
    worker_pool_t pool;
    pool.start();
    for (auto _ : state) {
        // Player and channel are declared after the things that their callbacks use, so they are
        // destroyed before them.
        strand_t strand(pool.workers());
        screen_t screen(&pool);
        std::atomic<bool> is_open = false, is_there = false;
        // hold(true) clears is_there and hold(false) sets it, which marks the arrival after the
        // seek.
        recording_player_t player(hour(),
                                  strand,
                                  {.on_open = [&](const recording_header_t&) { is_open = true; },
                                   .on_end = [](result_t) {},
                                   .on_rewind = [] {},
                                   .hold = [&](bool on) { is_there = !on; }});
        session_channel_t channel(player);
        // Added before start, so the first records already find their handlers.
        channel.add_handler(
            record_handler<peer::format_t>([&](const auto& record) { screen.handle(record); }));
        channel.add_handler(
            record_handler<peer::batch_t>([&](const auto& record) { screen.handle(record); }));
        player.start();
        while (!is_open)
            std::this_thread::yield();
        // Opening is left out of the time. No record can lie beyond the target of the seek, so the
        // player has to go to the end.
        const stopwatch_t clock;
        player.seek(UINT64_MAX);
        while (!is_there)
            sleep_ms(1);
        // The library wants seconds, so the stopwatch's microseconds are scaled: 250,000 becomes
        // 0.25.
        state.SetIterationTime(static_cast<double>(clock.elapsed()) * 1e-6);
        player.stop();
    }
}

void reach_plain(benchmark::State& state) {
    worker_pool_t pool;
    pool.start();
    prot_registry_t classes;
    classes.set<peer::format_t>();
    classes.set<peer::batch_t>();
    std::vector<ref_ptr<packet_t>> film;
    // Parsing happens once, ahead of the clock, so the iterations measure the calls of handle
    // alone.
    for (const blob_t& record : records()) {
        byte_reader_be_t reader(record);
        reader.share(record);
        film.push_back(classes.read(reader));
    }
    for (auto _ : state) {
        // A new receiver in each iteration, so decoding starts at the first record without earlier
        // state.
        screen_t screen(&pool);
        const stopwatch_t clock;
        for (const auto& record : film) {
            if (const auto batch = packet_cast<peer::batch_t>(record))
                screen.handle(batch);
            else if (const auto format = packet_cast<peer::format_t>(record))
                screen.handle(format);
        }
        state.SetIterationTime(static_cast<double>(clock.elapsed()) * 1e-6);
    }
}

// The manual time is processor seconds for the two record benchmarks and elapsed seconds for the
// two that reach.
BENCHMARK(record_ours)->Name("record/ours")->UseManualTime();
BENCHMARK(record_plain)->Name("record/plain")->UseManualTime();
BENCHMARK(reach_ours)->Name("reach/ours")->UseManualTime();
BENCHMARK(reach_plain)->Name("reach/plain")->UseManualTime();

} // namespace
