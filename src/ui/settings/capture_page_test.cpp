#include <arpa/inet.h>

#include "feature/shared_desktop.h"
#include "ui/settings/names.h"
#include "ui/settings/test_settings.h"

#include <X11/XWDFile.h>
#include <X11/Xlib.h>

namespace app {
namespace {

// An X server whose pixels are a file: what is written there changes the screen, and no damage is reported.
class forgetful_screen_t {
public:
    forgetful_screen_t() {
        setenv("DISPLAY", server_.display.c_str(), 1);
        XWDFileHeader header;
        pixels_.read(reinterpret_cast<char*>(&header), sizeof(header));
        first_pixel_ = ntohl(header.header_size) + ntohl(header.ncolors) * sizeof(XWDColor);
        bytes_per_line_ = ntohl(header.bytes_per_line);
    }
    ~forgetful_screen_t() { setenv("DISPLAY", test_windows().desktop.display().c_str(), 1); }

    void write(point_t at, uint32_t color) {
        pixels_.seekp(first_pixel_ + at.y * bytes_per_line_ + at.x * 4);
        pixels_.write(reinterpret_cast<const char*>(&color), sizeof(color)).flush();
    }

private:
    const scratch_dir_t folder_;
    test_x_server_t server_{
        {.arguments = {"Xvfb", "-screen", "0", "640x480x24", "-fbdir", folder_.path().c_str()},
         .output = (folder_ / "server.log").c_str()},
        start_program};
    std::fstream pixels_{(folder_ / "Xvfb_screen0").c_str(), std::ios::in | std::ios::out | std::ios::binary};
    int64_t first_pixel_ = 0, bytes_per_line_ = 0;
};

using capture_page = settings_test_t;

TEST_F(capture_page, says_how_far_around_a_change_is_looked) {
    show(settings_number::capture);
    forgetful_screen_t screen;
    shared_desktop_t shared(*store, test_windows().thread, {});
    const auto viewer = shared.open_monitor("", {});
    ASSERT_TRUE(viewer);
    viewer->want_frames(true);

    uint32_t color = 0;
    const auto sees = [&](point_t at) {
        viewer->fetch();
        const surface_t& frame = viewer->frame();
        return frame.has_pixels() && std::memcmp(frame.pixel(at.x, at.y), &color, 3) == 0;
    };
    const auto sees_what_is_not_reported = [&] {
        color += 0x010203;
        const point_t reported{300, 240}, silent{110, 50};
        screen.write(silent, color);
        shared.x11.send([&] {
            Display* const display = shared.x11.display();
            XSetForeground(display, DefaultGC(display, 0), color);
            XFillRectangle(
                display, shared.x11.root_window(), DefaultGC(display, 0), reported.x, reported.y, 10, 10);
            XFlush(display);
        });
        EXPECT_TRUE(eventually([&] { return sees(reported); }));
        return sees(silent);
    };
    // Several times: after a change of these settings the whole screen is looked at once more.
    const auto becomes_sure = [&](bool is_seen) {
        return eventually([&] {
            for (int i = 0; i < 10; ++i) {
                if (sees_what_is_not_reported() != is_seen)
                    return false;
            }
            return true;
        });
    };
    use_windows([&](test_desktop_t& desktop) {
        EXPECT_TRUE(becomes_sure(false));
        desktop.click("Use XDamage workaround");
        EXPECT_TRUE(becomes_sure(true));
        desktop.click("Use XDamage workaround");
        EXPECT_TRUE(becomes_sure(false));
    });
}

} // namespace
} // namespace app
