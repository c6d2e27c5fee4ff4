// What a film on the screen costs the computer that is seen: the processor time of capture, coding and
// sending, beside that of the same capture with one VP8 encoder over the whole film, which no viewer could
// read. `core_%` is of one processor core. Each film plays for some seconds before it counts.
//
//   landscape  640x360, 30 pictures a second: everything moves, with the grain of a camera
//
//   person     640x360, 24 a second: somebody moves before a room, as in most films
//
//   screen     the same, 1920x1080
//
// With FILMS=<folder> a real film is shown where there is one: <scene>.raw, of 4 bytes a pixel.

#include <benchmark/benchmark.h>
#include <time.h>

#include <atomic>
#include <fstream>

#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "base/threads/event.h"
#include "display/screen_capture.h"
#include "display/screen_sender.h"
#include "display/test_pictures.h"
#include "film.h"
#include "plain_vp8.h"
#include "show_frame.h"

namespace {

using namespace app;

constexpr extent_t size = {1920, 1080};
constexpr uint32_t warm_ms = 4000;
constexpr uint32_t measured_ms = 6000;

struct scene_t {
    const char* name;
    extent_t extent;
    uint32_t rate;
    bool has_person;
};
constexpr scene_t scenes[] = {
    {"landscape", {640, 360}, 30, false}, {"person", {640, 360}, 24, true}, {"screen", size, 24, true}};

constexpr point_t corner_of(const scene_t& scene) {
    return scene.extent == size ? point_t() : point_t{500, 300}; // which isn't that of a tile
}

std::vector<surface_t> pictures_of(const scene_t& scene) {
    std::vector<surface_t> pictures;
    if (const char* const folder = std::getenv("FILMS")) {
        std::ifstream file(std::string(folder) + "/" + scene.name + ".raw", std::ios::binary);
        const auto read = [&](surface_t& picture) {
            return bool(file.read(reinterpret_cast<char*>(picture.row(0)),
                                  std::streamsize{picture.stride()} * picture.height()));
        };
        for (surface_t picture(scene.extent, pixel_format_t::x8r8g8b8); read(picture);)
            pictures.push_back(copy_of(picture));
    }
    film_t film;
    for (uint32_t i = 0; pictures.size() < 2 * scene.rate; ++i)
        pictures.push_back(scene.has_person ? film.person(scene.extent, i) : film.frame(scene.extent, i));
    return pictures;
}

const test_desktop_t& desktop() {
    static const test_desktop_t desktop(size);
    return desktop;
}

// In a process of its own, whose time doesn't count.
child_process_t play(const scene_t& scene) {
    const std::string name = desktop().display();
    return child_process_t([&] {
        Display* const display = XOpenDisplay(name.c_str());
        const auto width = static_cast<unsigned>(scene.extent.width);
        const auto height = static_cast<unsigned>(scene.extent.height);
        const Window window = XCreateSimpleWindow(display,
                                                  DefaultRootWindow(display),
                                                  corner_of(scene).x,
                                                  corner_of(scene).y,
                                                  width,
                                                  height,
                                                  0,
                                                  0,
                                                  0);
        std::vector<Pixmap> pictures; // in the X server: each is shown whole at once, as players do it
        for (surface_t& picture : pictures_of(scene)) {
            pictures.push_back(XCreatePixmap(display, window, width, height, 24));
            show_frame(display, pictures.back(), picture);
        }
        XMapRaised(display, window);
        XSync(display, 0);
        const uint64_t start = monotonic_ms();
        for (uint64_t i = 0;; ++i) {
            XCopyArea(display,
                      pictures[i % pictures.size()],
                      window,
                      DefaultGC(display, 0),
                      0,
                      0,
                      width,
                      height,
                      0,
                      0);
            XFlush(display);
            const uint64_t next = start + (i + 1) * 1000 / scene.rate;
            sleep_ms(
                static_cast<uint32_t>(std::max<int64_t>(static_cast<int64_t>(next - monotonic_ms()), 0)));
        }
        return 0;
    });
}

double processor_seconds() {
    timespec now;
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) * 1e-9;
}

struct sent_t {
    std::atomic<uint64_t> pictures = 0;
    std::atomic<uint64_t> bytes = 0;
};

void measure(benchmark::State& state, const sent_t& sent) {
    for (auto _ : state) {
        sleep_ms(warm_ms);
        const double before = processor_seconds();
        const uint64_t bytes = sent.bytes;
        const uint64_t pictures = sent.pictures;
        const stopwatch_t watch;
        sleep_ms(measured_ms);
        const double seconds = static_cast<double>(watch.elapsed()) / 1e6;
        const double used = processor_seconds() - before;
        state.SetIterationTime(used / seconds);
        state.counters["core_%"] = 100 * used / seconds;
        state.counters["pictures_a_second"] = static_cast<double>(sent.pictures - pictures) / seconds;
        state.counters["KB_a_second"] = static_cast<double>(sent.bytes - bytes) / seconds / 1000;
    }
}

void send(benchmark::State& state, const scene_t& scene) {
    struct output_t : screen_output_t {
        void send(const peer::record_t& record) override {
            if (record.type() != peer::batch_t::packet_info.type)
                return;
            const auto& batch = static_cast<const peer::batch_t&>(record);
            sent.pictures += std::exchange(last, batch.number) != batch.number;
            sent.bytes += batch.luma.size() + batch.chroma.size() + batch.vp8.size();
        }
        uint32_t pending_output() const override { return 0; }
        sent_t sent;
        int last = -1; // frame
    } output;
    const child_process_t film = play(scene);
    x_dispatcher_t x11(desktop().display().c_str());
    screen_t screen(x11);
    screen_capture_t capture(screen);
    worker_pool_t pool;
    pool.start();
    {
        screen_sender_t sender(pool, output, [&](const string_t& monitor, callable_t<void()> notify) {
            return capture.create_consumer(monitor, std::move(notify));
        });
        sender.set_layout(screen.layout());
        sender.set_enabled(true);
        measure(state, output.sent);
    }
    pool.stop();
}

void encode(benchmark::State& state, const scene_t& scene) {
    const child_process_t film = play(scene);
    x_dispatcher_t x11(desktop().display().c_str());
    screen_t screen(x11);
    screen_capture_t capture(screen);
    event_t news;
    std::atomic<bool> is_over = false;
    sent_t sent;
    const auto reader = capture.create_consumer("", [&] { news.signal(); });
    reader->want_frames(true);

    std::thread encoder([&] {
        plain_vp8_t video(scene.extent, 63 - coding_settings_t().vp8_quality); // as ours has it
        while (news.wait(), !is_over) {
            if (reader->fetch())
                sent.bytes += video.encode(
                    reader->frame(), static_cast<vpx_codec_pts_t>(sent.pictures++), corner_of(scene));
        }
    });
    measure(state, sent);
    is_over = true;
    news.signal();
    encoder.join();
}

const bool is_registered = [] {
    log_set_file_path("/dev/null");
    pixel_kernels_init();
    for (const scene_t& scene : scenes) {
        const std::string name = scene.name;
        for (const auto& [side, run] : {std::pair("/ours", &send), std::pair("/plain", &encode)})
            benchmark::RegisterBenchmark((name + side).c_str(), run, scene)
                ->Iterations(1)
                ->Repetitions(1)
                ->UseManualTime();
    }
    return true;
}();

} // namespace
