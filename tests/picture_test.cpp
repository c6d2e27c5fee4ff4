/*
 * Paints at random on a host with two monitors while a viewer in another process watches, and
 * compares the pictures once the screen is at rest. The test puts its wishes for quality and
 * monitor into shared memory; the viewer applies them and leaves its latest picture in a file.
 * After each round the real screen is captured and also sent through a fresh line with the same
 * settings, whose error sets the limit for the viewer's picture. Everything random comes from one
 * generator, so a seed fixes the choice of steps.
 */
#include <gtest/gtest.h>

#include <sys/mman.h>

#include "display/test_line.h"
#include "test_people.h"
#include "test_viewer.h"
#include "used_service.h"

#include <X11/Xlib.h>

// What a viewer sees of the other computer's screen once that is at rest, through the whole program.
namespace app {
namespace {

using picture = machines_test_t;

constexpr uint32_t anna = test_machine_t::anna;
constexpr char password[] = "open sesame";
constexpr extent_t window_size = {420, 300};

// What the viewer wants, in memory that his process has in common with the test's.
struct wishes_t {
    // The test sets the fields first and raises count last; the viewer applies them when done
    // differs and then stores the count it had read. A change that comes in between makes them
    // differ again, so it isn't lost.
    std::atomic<uint32_t> count, done; // of changes
    std::atomic<uint32_t> preset, monitor;
    std::atomic<bool> is_lossless, ends;
    std::atomic<uint64_t> pictures; // that he has got
};

// Programs on the other screen.
class painter_t {
public:
    painter_t(const std::string& display, std::minstd_rand& random)
        : display_(XOpenDisplay(display.c_str())), context_(DefaultGC(display_, 0)), random_(random) {
        // Otherwise each copy in scroll() would send events that nobody here reads.
        XSetGraphicsExposures(display_, context_, False);
        for (Window& window : windows_) {
            XSetWindowAttributes attributes = {};
            // The window manager then leaves these windows where they are put, without frames.
            attributes.override_redirect = True;
            attributes.background_pixel = 0xF0F0F0;
            window = XCreateWindow(display_,
                                   DefaultRootWindow(display_),
                                   below(1400),
                                   below(500),
                                   window_size.width,
                                   window_size.height,
                                   0,
                                   CopyFromParent,
                                   InputOutput,
                                   nullptr,
                                   CWOverrideRedirect | CWBackPixel,
                                   &attributes);
            XMapRaised(display_, window);
        }
    }
    ~painter_t() { XCloseDisplay(display_); }

    // Draws 1 to 60 printable characters from '!' to 'z', two times out of three in dark grey,
    // else in any colour. Text that runs over the edge is cut off by the window.
    void write() {
        std::string line;
        for (int i = below(60); i >= 0; --i)
            line += static_cast<char>('!' + below(90));
        XSetForeground(display_, context_, below(3) ? 0x202020 : random_() & 0xFFFFFF);
        XDrawString(display_,
                    any_window(),
                    context_,
                    below(window_size.width),
                    below(window_size.height),
                    line.c_str(),
                    static_cast<int>(line.size()));
        XFlush(display_);
    }
    // Moves the content up by 1 to 40 pixels twelve times, with short pauses. The lowest rows are
    // not painted anew, so the strip at the bottom repeats itself.
    void scroll() {
        const Window window = any_window();
        const int by = 1 + below(40);
        for (int i = 0; i < 12; ++i) {
            XCopyArea(display_,
                      window,
                      window,
                      context_,
                      0,
                      by,
                      static_cast<uint32_t>(window_size.width),
                      static_cast<uint32_t>(window_size.height - by),
                      0,
                      0);
            XFlush(display_);
            sleep_ms(static_cast<uint32_t>(below(40)));
        }
    }
    // Fifty frames with at least 30 ms between them, about a second and a half, each of 1250 tiles
    // of 8x4. The colours shift with each frame and wrap at 256, so that every tile keeps
    // changing.
    void play_video() {
        const Window window = any_window();
        for (int frame = 0; frame < 50; ++frame) {
            for (int y = 0; y < 200; y += 4) {
                for (int x = 0; x < 200; x += 8) {
                    const auto color = static_cast<uint32_t>((x + 7 * frame) & 255) << 16 |
                                       static_cast<uint32_t>((y + 5 * frame) & 255) << 8 |
                                       static_cast<uint32_t>((x + y + 3 * frame) & 255);
                    XSetForeground(display_, context_, color);
                    XFillRectangle(display_, window, context_, 50 + x, 40 + y, 8, 4);
                }
            }
            XFlush(display_);
            sleep_ms(30);
        }
    }
    void move() {
        XMoveWindow(display_, any_window(), below(1500), below(600));
        XFlush(display_);
    }
    // Returns when the X server has carried out all requests; a capture before that could miss the
    // last strokes.
    void finish() { XSync(display_, False); }

private:
    // Gives 0 to limit - 1, so the limit must be above zero.
    int below(int limit) { return static_cast<int>(random_() % static_cast<uint32_t>(limit)); }
    Window any_window() { return windows_[random_() % std::size(windows_)]; }

    Display* const display_;
    const GC context_;
    // Shared with the test, not copied: drawing one number more or less anywhere changes all that
    // follows for a given seed.
    std::minstd_rand& random_;
    Window windows_[3] = {};
};

// Runs in the viewer's process until told to end. It changes to the user first, before anything is
// opened on the display.
void view(wishes_t& wishes, const std::string& display) {
    become(anna, "anna", display);
    test_frontend_t frontend;
    test_view_t view;
    auto session = frontend.call(view, {.address = "10.0.0.2", .password = password});
    EXPECT_TRUE(view.has_heard("state 4")) << view.heard();
    while (!wishes.ends) {
        // The count is read once and stored as done only after the settings have been applied, so
        // a wish made meanwhile is seen in the next turn.
        if (const uint32_t count = wishes.count; wishes.done != count) {
            frontend.on_ui([&] {
                session->settings().quality_adaptive.set(false);
                session->settings().quality_preset.set(wishes.preset);
                session->settings().quality_lossless.set(wishes.is_lossless);
                session->screen().select_monitor(static_cast<uint8_t>(wishes.monitor));
            });
            wishes.done = count;
        }
        const uint64_t before = wishes.pictures;
        // Waits only a short time, so that wishes and the end are noticed even when no picture
        // comes. An unchanged number means that there is nothing new to write.
        wishes.pictures = view.wait_for_picture(before, 100);
        if (wishes.pictures == before)
            continue;
        write_file("/tmp/new", pixels_of(view.picture(static_cast<uint8_t>(wishes.monitor))));
        // Renaming replaces the file in one step, so the test doesn't read a half-written picture.
        EXPECT_EQ(rename("/tmp/new", "/tmp/seen"), 0);
    }
    frontend.end(session);
}

// The bytes of a pixel are turned round and filled up to four: 10, 20, 30 becomes 30, 20, 10, 0.
// Pixels that don't fit the size give an empty surface.
surface_t surface_of(const std::string& pixels, extent_t size) { // of red, green and blue
    surface_t surface(size, pixel_format_t::x8r8g8b8);
    if (pixels.size() != size_t{3} * static_cast<uint32_t>(size.width * size.height))
        return {};
    const char* from = pixels.data();
    for (int32_t y = 0; y < size.height; ++y) {
        for (int32_t x = 0; x < size.width; ++x, from += 3) {
            const uint8_t pixel[] = {static_cast<uint8_t>(from[2]),
                                     static_cast<uint8_t>(from[1]),
                                     static_cast<uint8_t>(from[0]),
                                     0};
            std::memcpy(surface.pixel(x, y), pixel, sizeof(pixel));
        }
    }
    return surface;
}

// A difference of 2 in every byte gives 4. Pictures of different length get 1e9, so one of an
// earlier monitor or mode isn't taken for a good one.
double mean_error(const std::string& a, const std::string& b) { // squared
    double sum = 0;
    for (size_t i = 0; i < a.size() && a.size() == b.size(); ++i) {
        const double difference = static_cast<uint8_t>(a[i]) - static_cast<uint8_t>(b[i]);
        sum += difference * difference;
    }
    return a.size() == b.size() ? sum / static_cast<double>(a.size()) : 1e9;
}

TEST_F(picture, is_right_whenever_the_screen_rests) {
    const char* const given = getenv("SEED"); // to search for faults by hand
    const uint32_t seed = given ? static_cast<uint32_t>(std::atoi(given)) : 1;
    SCOPED_TRACE(seed);
    std::minstd_rand random(seed);
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<uint32_t>(limit)); };

    person_t viewer, host(test_desktop_t::server_t::monitors);
    host.desktop.connect_monitor("DUMMY1", {"800x600", "640x480"});
    host.desktop.set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0");
    const std::string display = host.desktop.display();
    host.machine
        .run([&] {
            become(anna, "anna", display);
            set_password(password);
        })
        .wait();
    test_machine_t::join(viewer.machine, "10.0.0.1", host.machine, "10.0.0.2");
    const used_service_t services[] = {{viewer.machine, PROGRAM, viewer.environment()},
                                       {host.machine, PROGRAM, host.environment()}};
    // A shared anonymous mapping stays one memory for both processes, if it is made before the
    // viewer's starts.
    auto& wishes = *new (
        mmap(nullptr, sizeof(wishes_t), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0)) wishes_t;
    // No change is counted here, so the viewer doesn't apply it: 1 has to be what a session begins
    // with, as the first round is judged by it.
    wishes.preset = 1;
    child_process_t process = viewer.machine.run([&] { view(wishes, viewer.desktop.display()); });

    EXPECT_TRUE(eventually([&] { return wishes.pictures > 0; }));
    // The window that tells who is here has a clock.
    host.desktop.wait_for_window("Kelvane.*");
    EXPECT_TRUE(eventually([&] { // the search fails where some window goes meanwhile
        host.desktop.run({"sh", "-c", "xdotool search --onlyvisible --name ^Kelvane windowminimize || true"});
        return !host.desktop.find_window("Kelvane.*");
    }));

    const rect_t monitors[] = {{{0, 0}, extent_t{1024, 768}}, {{1024, 0}, extent_t{800, 600}}};
    // Follows the mode of the second monitor, which changes below; the first keeps its size.
    extent_t second = monitors[1].extent();
    painter_t painter(display, random);
    const auto screen = [&] {
        const rect_t area(monitors[wishes.monitor].top_left(),
                          wishes.monitor ? second : monitors[0].extent());
        // For the second monitor at its smaller size this gives "640x480+1024+0". The capture has
        // three bytes a pixel, the form in which the viewer's pictures are compared.
        const std::string place = std::to_string(area.width()) + "x" + std::to_string(area.height()) + "+" +
                                  std::to_string(area.left) + "+0";
        return std::pair(
            host.desktop.run({"import", "-window", "root", "-crop", place, "-depth", "8", "rgb:-"}),
            area.extent());
    };
    // Ends at the first failure, since later rounds go on from the same screen and session.
    for (int round = 0; round < 8 && !HasFailure(); ++round) {
        std::string history;
        for (int step = 1 + below(6); step > 0; --step) {
            // Nine equally likely choices, of which scrolling has two. The numbers are kept so
            // that a failure tells the steps that led to it.
            const int what = below(9);
            history += " " + std::to_string(what);
            switch (what) {
            case 0:
                painter.play_video();
                break;
            case 1:
            case 2:
                painter.scroll();
                break;
            case 3:
                painter.move();
                break;
            case 4:
                host.desktop.move({below(1800), below(600)});
                break;
            case 5:
                wishes.preset = static_cast<uint32_t>(below(3));
                wishes.is_lossless = below(2) != 0;
                ++wishes.count;
                break;
            case 6:
                wishes.monitor = static_cast<uint32_t>(below(2));
                ++wishes.count;
                break;
            // Comes from the host's side and is no wish of the viewer's, so count stays as it is;
            // it also happens while the other monitor is watched.
            case 7:
                second = below(2) ? extent_t{800, 600} : extent_t{640, 480};
                host.desktop.set_monitor(
                    "DUMMY1", "--mode " + std::to_string(second.width) + "x" + std::to_string(second.height));
                break;
            default:
                painter.write();
            }
        }
        painter.finish();

        // As a fresh start would show it.
        constexpr uint32_t levels[] = {9, 7, 4};
        const uint32_t level = levels[wishes.preset];
        // Only the first preset together with lossless has to match byte for byte; otherwise some
        // loss is allowed.
        const bool is_exact = wishes.is_lossless && level == 9;
        const auto [wanted, size] = screen();
        test_line_t line;
        line.settings.mode =
            pixel_mode_t(level, wishes.is_lossless ? subsampling_t::yuv444 : subsampling_t::yuv420);
        line.show(surface_of(wanted, size));
        const auto shown = make_ref<remote_picture_t>(size);
        shown->hidden().copy_pixels(line.seen());
        shown->show(block_map_t(size));
        // The loss that a single fresh transfer of the same screen has at this quality; it depends
        // on what is painted, so it is measured in each round.
        const double fresh = mean_error(pixels_of(shown), wanted);
        double error = 0;
        EXPECT_TRUE(eventually([&] {
            const std::string seen = read_file(viewer.machine.file("/tmp/seen"));
            error = mean_error(seen, wanted);
            // With a fresh error of 4 the limit is 4.21. The small addend leaves some room where
            // the fresh error is almost zero.
            return is_exact ? seen == wanted : error <= fresh * 1.05 + 0.01;
        })) << "round "
            << round << ", " << history << ": level " << level << (wishes.is_lossless ? ", lossless" : "")
            << ", monitor " << wishes.monitor << ", " << size.width << "x" << size.height << ", " << error
            << " instead of " << fresh;
    }
    EXPECT_TRUE(eventually([&] { // and then nothing is sent
        const uint64_t before = wishes.pictures;
        sleep_ms(500);
        // Half a second without a new picture is enough; otherwise the next try begins with the
        // new number.
        return wishes.pictures == before;
    }));
    // The viewer looks at this between pictures, ends its session and returns; a result other than
    // 0 is reported along with its trace.
    wishes.ends = true;
    EXPECT_EQ(process.wait(), 0) << read_file(viewer.machine.file("/tmp/anna.trace"));
}

} // namespace
} // namespace app
