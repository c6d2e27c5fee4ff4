#include "display/screen_frame.h"

#include "base/files/test_support.h"
#include "display/test_program_window.h"

namespace app {
namespace {

TEST(screen_frame, marks_each_monitor_while_somebody_sees_it) {
    test_desktop_t desktop({640, 480}, test_desktop_t::server_t::monitors);
    const scratch_dir_t folder;
    config_store_t settings;
    settings.add_text_layer(layer_id_t::defaults,
                            "kl.features.screen_frame=true\nkl.privacy.screen_frame.mode=1\n"
                            "kl.privacy.screen_frame.color.watched=#EF443B64\n"
                            "kl.privacy.screen_frame.width=10\n");
    settings.add_file_layer(layer_id_t::user, folder / "user.conf", 0600);
    const auto becomes = [&](point_t at, const char* color) {
        return eventually([&] { return desktop.pixel(at) == color; });
    };
    constexpr const char *red = "#EF443B", *blue = "#0000FF";

    x_dispatcher_t x11;
    overlay_screen_t overlays(x11);
    screen_t screen(x11);
    test_program_window_t below(desktop, {0, 0, 1440, 600}, 0x0000ff);
    screen_frame_t frame(settings, overlays, screen);
    EXPECT_EQ(desktop.pixel({5, 200}), blue);
    frame.set_seen(true);
    EXPECT_TRUE(becomes({5, 200}, red));
    EXPECT_TRUE(becomes({635, 200}, red));
    EXPECT_TRUE(becomes({320, 475}, red));
    EXPECT_EQ(desktop.pixel({15, 200}), blue);
    desktop.click(point_t{5, 200});
    EXPECT_EQ(below.clicks(), std::vector{(point_t{5, 200})});

    desktop.connect_monitor("DUMMY1", {"800x600"});
    desktop.set_monitor("DUMMY1", "--mode 800x600 --right-of DUMMY0");
    EXPECT_TRUE(becomes({645, 200}, red)); // each has an edge of its own
    EXPECT_TRUE(becomes({1435, 200}, red));
    EXPECT_TRUE(becomes({635, 200}, red));

    settings.write(layer_id_t::user, "kl.privacy.screen_frame.width", "20");
    EXPECT_TRUE(becomes({15, 200}, red));
    settings.write(layer_id_t::user, "kl.privacy.screen_frame.mode", "0");
    EXPECT_TRUE(becomes({5, 200}, blue));
    settings.write(layer_id_t::user, "kl.privacy.screen_frame.mode", "1");
    EXPECT_TRUE(becomes({5, 200}, red));
    frame.set_seen(false);
    EXPECT_TRUE(becomes({5, 200}, blue));
}

} // namespace
} // namespace app
