// A full-HD screen on which a line of text or everything changes: the processor time, ours and the X
// server's, until a reader has the frame, beside that of grabbing the whole screen and comparing it with the
// picture before.

#include <benchmark/benchmark.h>
#include <xcb/xcb.h>

#include <cstring>
#include <ctime>

#include "base/test_desktop.h"
#include "base/threads/event.h"
#include "display/screen_capture.h"
#include "display/shm_image.h"

namespace {

using namespace app;

// The root window, the painted areas and both grabbed images use this one size.
constexpr extent_t size = {1920, 1080};
constexpr rect_t text_line(300, 402, 900, 418);
constexpr rect_t whole_screen(size);

// The X server starts at the first call and is shared by all benchmarks here until the process
// ends.
const test_desktop_t& desktop() {
    static const test_desktop_t desktop(size);
    return desktop;
}

// Only the difference of two calls has a meaning. Time spent waiting for the other process isn't
// in it, as both clocks stand still while their process sleeps.
double processor_time() { // of both processes, in seconds
    double sum = 0;
    clockid_t server = 0;
    clock_getcpuclockid(desktop().server_pid(), &server);
    for (const clockid_t clock : {static_cast<clockid_t>(CLOCK_PROCESS_CPUTIME_ID), server}) {
        timespec time = {};
        clock_gettime(clock, &time);
        sum += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
    }
    return sum;
}

// Draws on the root window, each time in another colour.
class painter_t {
public:
    painter_t() : connection_(xcb_connect(desktop().display().c_str(), nullptr)) {
        context_ = xcb_generate_id(connection_);
        xcb_create_gc(connection_, context_, root(), 0, nullptr);
    }
    ~painter_t() { xcb_disconnect(connection_); }

    void paint(const rect_t& rect) {
        // A step of a linear congruential generator, which wraps at 32 bits: 1 becomes 1015568748.
        // Two fills in a row differ in colour, so each one really changes the pixels.
        color_ = color_ * 1664525 + 1013904223;
        xcb_change_gc(connection_, context_, XCB_GC_FOREGROUND, &color_);
        const xcb_rectangle_t area = {static_cast<int16_t>(rect.left),
                                      static_cast<int16_t>(rect.top),
                                      static_cast<uint16_t>(rect.width()),
                                      static_cast<uint16_t>(rect.height())};
        xcb_poly_fill_rectangle(connection_, root(), context_, 1, &area);
        // xcb keeps requests in a buffer. Without the flush the server might not draw, and the
        // wait for a frame wouldn't end.
        xcb_flush(connection_);
    }
    xcb_connection_t* connection() const { return connection_; }
    xcb_window_t root() const { return xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root; }

private:
    xcb_connection_t* const connection_;
    xcb_gcontext_t context_;
    uint32_t color_ = 1;
};

void capture(benchmark::State& state, const rect_t& changing) {
    painter_t painter;
    x_dispatcher_t x11(desktop().display().c_str());
    screen_t screen(x11);
    screen_capture_t capture(screen);
    // Declared before the reader, whose callback refers to it, so that it outlives the reader.
    event_t news;
    const auto reader = capture.create_consumer("", [&] { news.signal(); });
    reader->want_frames(true);
    const auto show_change = [&] {
        painter.paint(changing);
        // A signal may come without a frame to fetch, so only fetch() ends the wait.
        do
            news.wait();
        while (!reader->fetch());
    };
    for (int i = 0; i < 10; ++i) // until all buffers have their memory
        show_change();
    for (auto _ : state) {
        const double before = processor_time();
        show_change();
        state.SetIterationTime(processor_time() - before);
    }
}

void grab_and_compare(benchmark::State& state, const rect_t& changing) {
    painter_t painter;
    shm_image_t images[] = {{painter.connection(), size, pixel_format_t::x8r8g8b8},
                            {painter.connection(), size, pixel_format_t::x8r8g8b8}};
    const auto grab = [&](shm_image_t& image) {
        // This goes over the painter's connection, where the server handles requests in order: the
        // fill comes before the grab.
        image.request(painter.root(), {}, whole_screen);
        image.wait();
    };
    grab(images[0]);
    grab(images[1]);
    size_t turn = 0;
    for (auto _ : state) {
        const double before = processor_time();
        painter.paint(changing);
        // The grab overwrites the older image, so the other one holds the picture before. The
        // first turn goes to images[1].
        grab(images[++turn % 2]);
        int changed_rows = 0;
        // Each row is 1920 * 4 = 7680 bytes, and memcmp may stop at the first difference. A
        // changed line of text gives 16 rows.
        for (int32_t y = 0; y < size.height; ++y)
            changed_rows +=
                std::memcmp(images[0].surface().row(y), images[1].surface().row(y), size.width * 4) != 0;
        // Without a use of the count the compiler could drop the comparison.
        benchmark::DoNotOptimize(changed_rows);
        state.SetIterationTime(processor_time() - before);
    }
}

// UseManualTime makes the report use what SetIterationTime got, the processor time of both
// processes, instead of the elapsed time.
BENCHMARK_CAPTURE(capture, line, text_line)->Name("line/ours")->Iterations(100)->UseManualTime();
BENCHMARK_CAPTURE(grab_and_compare, line, text_line)->Name("line/plain")->Iterations(100)->UseManualTime();
BENCHMARK_CAPTURE(capture, screen, whole_screen)->Name("screen/ours")->Iterations(100)->UseManualTime();
BENCHMARK_CAPTURE(grab_and_compare, screen, whole_screen)
    ->Name("screen/plain")
    ->Iterations(100)
    ->UseManualTime();

} // namespace
