#include "display/screen_capture.h"

#include <gtest/gtest.h>

#include <list>

#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "base/threads/test_rest.h"
#include "display/test_reader.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XTest.h>

namespace app {
namespace {

// A program with some windows, and what the screen really shows.
class painter_t {
public:
    painter_t() : display_(XOpenDisplay(nullptr)), context_(DefaultGC(display_, 0)) {
        XSetGraphicsExposures(display_, context_, False);
    }
    ~painter_t() { XCloseDisplay(display_); }

    Window add_window(const rect_t& place) {
        XSetWindowAttributes attributes = {};
        attributes.override_redirect = True;
        attributes.background_pixel = 0x336699;
        const Window window = XCreateWindow(display_,
                                            root(),
                                            place.left,
                                            place.top,
                                            place.width(),
                                            place.height(),
                                            0,
                                            CopyFromParent,
                                            InputOutput,
                                            nullptr,
                                            CWOverrideRedirect | CWBackPixel,
                                            &attributes);
        XMapRaised(display_, window);
        XSync(display_, False);
        return window;
    }
    void fill(Drawable window, const rect_t& rect, uint32_t color) {
        XSetForeground(display_, context_, color);
        XFillRectangle(display_, window, context_, rect.left, rect.top, rect.width(), rect.height());
        XFlush(display_);
    }
    void scroll(Window window, extent_t size, int by) {
        XCopyArea(display_, window, window, context_, 0, by, size.width, size.height - by, 0, 0);
        XFlush(display_);
    }
    void move(Window window, point_t to) {
        XMoveWindow(display_, window, to.x, to.y);
        XFlush(display_);
    }
    void take_keys(Window window) {
        XSelectInput(display_, window, KeyPressMask);
        XSetInputFocus(display_, window, RevertToPointerRoot, CurrentTime);
        XSync(display_, False);
    }
    int draw_typed() { // a letter for each key that has come; how many there are
        XSync(display_, False);
        for (XEvent event; XCheckTypedEvent(display_, KeyPress, &event); ++typed_) {
            const point_t place = {typed_ % 30 * 9, typed_ / 30 % 12 * 16};
            fill(event.xkey.window, {place, extent_t{8, 12}}, event.xkey.keycode * 0x10305);
        }
        return typed_;
    }

    Window root() const { return DefaultRootWindow(display_); }
    surface_t screen(const rect_t& rect) const {
        XImage* image =
            XGetImage(display_, root(), rect.left, rect.top, rect.width(), rect.height(), AllPlanes, ZPixmap);
        if (!image)
            return {};
        surface_t result(rect.extent(), pixel_format_t::x8r8g8b8);
        result.copy_pixels(surface_t(rect.extent(),
                                     pixel_format_t::x8r8g8b8,
                                     image->bytes_per_line,
                                     reinterpret_cast<uint8_t*>(image->data),
                                     nullptr));
        XDestroyImage(image);
        return result;
    }

private:
    Display* const display_;
    const GC context_;
    int typed_ = 0;
};

TEST(screen_capture, shows_what_changes_and_rests_while_nothing_does) {
    const test_desktop_t desktop({640, 480});
    painter_t painter;
    x_dispatcher_t x11;
    screen_t screen(x11);
    screen_capture_t capture(screen);
    const rect_t all(extent_t{640, 480});

    const test_reader_t reader(capture, "");
    EXPECT_TRUE(eventually([&] { return reader.sees(painter.screen(all)); })) << "a still screen";
    const Window window = painter.add_window({100, 100, 300, 200});
    for (const uint32_t color : {0xff0000, 0x00ff00, 0x0000ff}) {
        painter.fill(window, {17, 23, 40, 61}, color);
        EXPECT_TRUE(eventually([&] { return reader.sees(painter.screen(all)); }));
    }
    const test_reader_t late_reader(capture, reader.name());
    EXPECT_TRUE(eventually([&] { return late_reader.sees(painter.screen(all)); }));

    EXPECT_TRUE(comes_to_rest(300));
    EXPECT_EQ(capture.create_consumer("crtc_7"), nullptr);

    capture.set_damage_use(false, false);
    const int frames = reader.frames();
    for (const uint32_t color : {0xff0000, 0x00ff00}) {
        painter.fill(window, {200, 150, 210, 160}, color);
        EXPECT_TRUE(eventually([&] { return reader.sees(painter.screen(all)); }));
    }
    EXPECT_LE(reader.frames(), frames + 2) << "no frame without a change";
}

TEST(screen_capture, sees_changes_that_the_server_does_not_report) {
    const test_desktop_t desktop({640, 480}, test_desktop_t::server_t::no_damage);
    painter_t painter;
    x_dispatcher_t x11;
    screen_t screen(x11);
    screen_capture_t capture(screen);
    const test_reader_t reader(capture, "");
    const Window window = painter.add_window({100, 100, 300, 200});
    for (const uint32_t color : {0xff0000, 0x00ff00}) {
        painter.fill(window, {17, 23, 40, 61}, color);
        EXPECT_TRUE(eventually([&] { return reader.sees(painter.screen(rect_t(extent_t{640, 480}))); }));
    }
}

TEST(screen_capture, leaves_nothing_behind_when_it_or_the_server_is_killed) {
    test_desktop_t desktop({640, 480});
    const auto capture_at_full_speed = [&] {
        log_set_file_path(desktop.path("log").c_str());
        painter_t painter; // first: once there are pictures, the server may go
        const Window window = painter.add_window({100, 100, 300, 200});
        x_dispatcher_t x11;
        screen_t screen(x11);
        screen_capture_t capture(screen);
        const test_reader_t reader(capture, "");
        for (uint32_t color = 1;; ++color)
            painter.fill(window, {0, 0, 300, 200}, color);
        return 0;
    };
    const string_t maps = string_format("/proc/%i/maps", desktop.server_pid());
    const auto has_pictures = [&] { return read_file(maps).find("memfd:shared") != std::string::npos; };

    child_process_t killed(capture_at_full_speed);
    EXPECT_TRUE(eventually(has_pictures));
    killed.kill();
    EXPECT_TRUE(eventually([&] { return !has_pictures(); }));

    child_process_t deserted(capture_at_full_speed);
    EXPECT_TRUE(eventually(has_pictures));
    desktop.stop_server();
    EXPECT_EQ(deserted.wait(), 1);
}

// All that happens on a desktop, stopped at any moment: what was last must be seen, though nothing follows.
TEST(screen_capture, readers_have_the_whole_truth_whenever_the_screen_rests) {
    test_desktop_t desktop({800, 600}, test_desktop_t::server_t::monitors);
    desktop.connect_monitor("DUMMY1", {"640x480", "800x600"});
    desktop.set_monitor("DUMMY1", "--mode 640x480 --right-of DUMMY0");
    x_dispatcher_t x11;
    screen_t screen(x11);
    screen_capture_t capture(screen);

    const auto seed = std::random_device()();
    SCOPED_TRACE(seed);
    std::minstd_rand random(seed);
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    painter_t painter;
    const extent_t size{300, 200};
    std::vector<Window> windows;
    for (int i = 0; i < 4; ++i)
        windows.push_back(painter.add_window({point_t{below(1200), below(400)}, size}));
    painter.take_keys(windows[0]);
    std::list<test_reader_t> readers;
    int played = 0;
    uint64_t slowest_ms = 0;

    for (int round = 0; round < 12; ++round) {
        if (round % 5 == 3) {
            const char* const changes[] = {"--off",
                                           "--mode 800x600 --right-of DUMMY0",
                                           "--mode 640x480 --pos 100x600",
                                           "--mode 640x480 --right-of DUMMY0",
                                           "--mode 800x600 --same-as DUMMY0"};
            desktop.set_monitor("DUMMY1", changes[below(std::size(changes))]);
        }
        readers.remove_if([&](const test_reader_t& reader) { return !reader.is_live() || below(8) == 0; });
        while (readers.size() < 3) {
            const screen_layout_t layout = screen.layout();
            readers.emplace_back(
                capture, layout.at(below(static_cast<int>(layout.monitors().size())))->name, 1 + below(40));
        }
        for (int step = below(40); step > 0; --step) {
            const Window window = windows[below(4)];
            const rect_t part(point_t{below(300), below(200)}, extent_t{1 + below(100), 1 + below(50)});
            switch (below(6)) {
            case 0:
                painter.move(window, {below(1400), below(800)});
                break;
            case 1:
                painter.scroll(window, size, 1 + below(30));
                break;
            case 2: // answers to what input does there bring events along
                ++played;
                x11.send([&] {
                    XWarpPointer(x11.display(), None, x11.root_window(), 0, 0, 0, 0, below(1400), below(600));
                    const KeyCode key = XKeysymToKeycode(x11.display(), 'a' + below(26));
                    XTestFakeKeyEvent(x11.display(), key, True, CurrentTime);
                    XTestFakeKeyEvent(x11.display(), key, False, CurrentTime);
                    XSync(x11.display(), False);
                });
                painter.draw_typed();
                break;
            case 3:
                std::this_thread::sleep_for(std::chrono::milliseconds(below(20)));
                break;
            default:
                painter.fill(window, part, random());
            }
        }
        painter.screen(rect_t(extent_t{1, 1})); // returns when all is drawn
        const uint64_t stopped_ms = monotonic_ms();
        for (const test_reader_t& reader : readers) {
            ASSERT_TRUE(eventually([&] {
                const screen_layout_t layout = screen.layout();
                const monitor_t* monitor = layout.find(reader.name());
                return monitor ? reader.sees(painter.screen(monitor->rect)) : !reader.is_live();
            })) << "in round "
                << round;
            slowest_ms = std::max(slowest_ms, std::max(reader.arrived_ms(), stopped_ms) - stopped_ms);
        }
    }
    EXPECT_EQ(painter.draw_typed(), played);
    RecordProperty("slowest_ms", std::to_string(slowest_ms));
}

// The server's own tool reads the colours, which differ by what 5 or 6 bits lose.
TEST(screen_capture, sees_screens_of_other_depths) {
    for (const int depth : {16, 30}) {
        const test_desktop_t desktop({333, 200}, test_desktop_t::server_t::plain, depth);
        x_dispatcher_t x11;
        screen_t screen(x11);
        screen_capture_t capture(screen);
        const auto consumer = capture.create_consumer("");
        consumer->want_frames(true);
        for (const uint32_t color : {0xFFFFFFu, 0xF08010u, 0x2040C0u}) {
            char name[16];
            std::snprintf(name, sizeof(name), "#%06X", color);
            desktop.run({"xsetroot", "-solid", name});
            const auto shows_color = [&](point_t at) {
                for (uint32_t i = 0; i < 3; ++i) {
                    const int32_t seen = consumer->frame().pixel(at.x, at.y)[i];
                    if (std::abs(seen - static_cast<int32_t>(color >> 8 * i & 0xFF)) > (depth == 16 ? 8 : 1))
                        return false;
                }
                return true;
            };
            EXPECT_TRUE(eventually([&] {
                consumer->fetch();
                return consumer->frame().has_pixels() && shows_color({0, 0}) && shows_color({332, 199});
            })) << depth
                << " " << name;
        }
    }
}

} // namespace
} // namespace app
