#include "display/overlay_window.h"

#include "display/test_program_window.h"

#include <cairo.h>

#include <atomic>
#include <deque>

namespace app {
namespace {

constexpr rect_t place(100, 100, 300, 200);

class overlay : public testing::Test {
protected:
    ~overlay() override {
        x11_.send([this] { window_ = nullptr; });
    }

    // Red, on the left half of the place.
    void show() {
        x11_.send([this] {
            window_ = std::make_unique<overlay_window_t>(
                screen_, overlay_window_t::look_t{.name = "overlay"}, place);
            cairo_surface_t* const image = cairo_image_surface_create(CAIRO_FORMAT_RGB24, 1, 1);
            cairo_t* const painter = cairo_create(image);
            cairo_set_source_rgb(painter, 1, 0, 0);
            cairo_paint(painter);
            window_->set_picture_size({1, 1});
            window_->paint(image);
            window_->set_shape({rect_t(0, 0, 100, 100)});
            window_->show(true);
            cairo_destroy(painter);
            cairo_surface_destroy(image);
        });
    }
    bool becomes(point_t at, const std::string& color) {
        return eventually([&] { return desktop_.pixel(at) == color; });
    }

    test_desktop_t desktop_{{640, 480}};
    x_dispatcher_t x11_{desktop_.display().c_str()};
    overlay_screen_t screen_{x11_};
    std::unique_ptr<overlay_window_t> window_;
};

TEST_F(overlay, covers_its_shape_above_all_and_takes_no_click) {
    test_program_window_t below(desktop_, {0, 0, 640, 480}, 0x0000ff);
    show();
    EXPECT_TRUE(becomes({150, 150}, "#FF0000"));
    EXPECT_TRUE(becomes({250, 150}, "#0000FF"));
    desktop_.click(point_t{150, 150});
    EXPECT_EQ(below.clicks(), std::vector{(point_t{150, 150})});

    test_program_window_t later(desktop_, {120, 120, 640, 480}, 0x00ff00);
    EXPECT_TRUE(becomes({250, 150}, "#00FF00"));
    EXPECT_TRUE(becomes({150, 150}, "#FF0000"));
    desktop_.click(point_t{150, 150});
    EXPECT_EQ(later.clicks(), std::vector{(point_t{30, 30})});

    x11_.send([this] { window_->set_place({{300, 300}, place.extent()}); });
    EXPECT_TRUE(becomes({350, 350}, "#FF0000"));
    EXPECT_TRUE(becomes({150, 150}, "#00FF00"));
}

// An arrow is there before the first drawing.
TEST_F(overlay, stays_above_those_of_a_lower_level) {
    const test_program_window_t paper(desktop_, {0, 0, 640, 480}, 0xffffff);
    show();
    EXPECT_TRUE(becomes({175, 150}, "#FF0000"));
    std::unique_ptr<overlay_window_t> lower; // black
    x11_.send([&] {
        lower = std::make_unique<overlay_window_t>(
            screen_, overlay_window_t::look_t{.name = "lower", .level = -1}, place);
        lower->set_picture_size({1, 1});
        lower->set_shape({rect_t(50, 0, 150, 100)});
        lower->show(true);
    });
    EXPECT_TRUE(becomes({225, 150}, "#000000"));
    EXPECT_EQ(desktop_.pixel({175, 150}), "#FF0000");
    x11_.send([&] { lower = nullptr; });
}

TEST_F(overlay, stays_above_however_many_windows_come) {
    show();
    std::deque<test_program_window_t> windows;
    for (int i = 0; i < 8; ++i) {
        windows.emplace_back(desktop_, rect_t(0, 0, 640, 480), 0x0000ff);
        sleep_ms(20); // it has looked
    }
    EXPECT_TRUE(becomes({150, 150}, "#FF0000"));
}

TEST_F(overlay, stays_off_windows_that_are_kept_clear) {
    test_program_window_t decision(desktop_, {50, 50, 150, 150}, 0x00ff00);
    x11_.send([&] { screen_.keep_clear(decision.id(), true); });
    show();
    EXPECT_TRUE(becomes({160, 160}, "#FF0000"));
    EXPECT_EQ(desktop_.pixel({120, 120}), "#00FF00");
    decision.move_to({110, 110});
    EXPECT_TRUE(becomes({160, 160}, "#00FF00"));
    EXPECT_TRUE(becomes({105, 105}, "#FF0000"));
    {
        const test_program_window_t above(desktop_, {150, 150, 20, 20}, 0x0000ff); // hides a part of it
        EXPECT_TRUE(becomes({160, 160}, "#FF0000"));
        EXPECT_TRUE(becomes({140, 160}, "#00FF00"));
    }
    EXPECT_TRUE(becomes({160, 160}, "#00FF00"));
    x11_.send([&] { screen_.keep_clear(decision.id(), false); });
    EXPECT_TRUE(becomes({160, 160}, "#FF0000"));
}

TEST_F(overlay, covers_the_place_of_an_icon) {
    const test_program_window_t beside(desktop_, {400, 300, 420, 320}, 0x0000ff);
    test_program_window_t decision(desktop_, {50, 50, 150, 150}, 0x00ff00);
    x11_.send([&] { screen_.keep_clear(decision.id(), true); });
    show();
    EXPECT_TRUE(becomes({160, 160}, "#FF0000"));
    EXPECT_EQ(desktop_.pixel({120, 120}), "#00FF00");
    decision.become_icon();
    EXPECT_TRUE(becomes({120, 120}, "#FF0000"));
}

TEST_F(overlay, knows_whether_there_is_a_compositing_manager) {
    std::atomic<int> changes = 0;
    screen_.add_listener({&changes, [&] { ++changes; }});
    EXPECT_FALSE(screen_.is_composited());
    for (const char* manager : {"xcompmgr", "picom"}) {
        changes = 0;
        {
            const child_process_t process = desktop_.start({manager});
            EXPECT_TRUE(eventually([&] { return screen_.is_composited() && changes == 1; })) << manager;
        }
        EXPECT_TRUE(eventually([&] { return !screen_.is_composited() && changes == 2; })) << manager;
    }
    screen_.remove_listener(&changes);
}

} // namespace
} // namespace app
