#include "ui/toolkit/gl_area.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <memory>
#include <optional>

#include "display/shm_image.h"
#include "display/view_port.h"
#include "display/x_dispatcher.h"
#include "ui/test_windows.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

using color_at_t = std::function<uint32_t(point_t)>; // 0xRRGGBB

// The screen, as somebody sees it: through a connection of its own, it may be looked at in the middle of a
// drawing.
class screen_view_t {
public:
    explicit screen_view_t(const test_desktop_t& desktop)
        : connection_(xcb_connect(desktop.display().c_str(), nullptr), xcb_disconnect),
          root_(xcb_setup_roots_iterator(xcb_get_setup(connection_.get())).data) {
        image_.emplace(connection_.get(),
                       extent_t{root_->width_in_pixels, root_->height_in_pixels},
                       pixel_format_t::x8r8g8b8);
    }
    void look() {
        image_->request(root_->root, {}, rect_t(image_->surface().size()));
        image_->wait();
    }
    uint32_t color(point_t at) const {
        uint32_t pixel;
        std::memcpy(&pixel, image_->surface().pixel(at.x, at.y), sizeof(pixel));
        return pixel & color_bits;
    }
    bool shows(point_t at, uint32_t expected) {
        return eventually([&] {
            look();
            return color(at) == expected;
        });
    }

private:
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> connection_;
    const xcb_screen_t* const root_;
    std::optional<shm_image_t> image_;
};

void fill(surface_t& surface, const color_at_t& color) {
    for (int32_t y = 0; y < surface.height(); ++y) {
        for (int32_t x = 0; x < surface.width(); ++x) {
            const uint32_t pixel = color({x, y});
            std::memcpy(surface.pixel(x, y), &pixel, sizeof(pixel));
        }
    }
}

void finish(remote_picture_t& picture, const color_at_t& color) { // a new one, as the decoder does
    fill(picture.hidden(), [&](point_t at) { return color(at) | 0x5A000000; }); // which means nothing
    block_map_t drawn(picture.size());
    drawn.fill();
    picture.show(drawn);
}

using drawn_by_t = gl_area_t::drawn_by_t;

struct view_window_t {
    explicit view_window_t(drawn_by_t by = drawn_by_t::what_fits) : area(by) {}
    gl_area_t area;
    view_port_t view{area};
    window_t window{{.title = "view", .size = {400, 300}}, area};
};

void on_ui(const std::function<void()>& call) {
    test_windows().thread.send(call);
}

constexpr extent_t picture_size = {301, 201};
constexpr point_t lines = {100, 67};

uint32_t flat_color(point_t at) { // four different corners
    const bool is_right = at.x > picture_size.width / 2;
    const bool is_low = at.y > picture_size.height / 2;
    return is_low ? (is_right ? 0xE0E040 : 0x4060E0) : (is_right ? 0x40C060 : 0xE05040);
}
uint32_t test_color(point_t at) { // and lines one pixel wide
    return at.x == lines.x || at.y == lines.y ? 0x000000 : flat_color(at);
}

bool is_mixed_from(uint32_t color, point_t middle, int32_t reach) {
    for (const int shift : {0, 8, 16}) {
        const auto channel = [shift](uint32_t of) { return static_cast<int>(of >> shift & 255); };
        int least = 255;
        int most = 0;
        for (int32_t y = middle.y - reach; y <= middle.y + reach; ++y) {
            for (int32_t x = middle.x - reach; x <= middle.x + reach; ++x) {
                const int value = channel(test_color({x, y}));
                least = std::min(least, value);
                most = std::max(most, value);
            }
        }
        if (channel(color) < least - 1 || channel(color) > most + 1)
            return false;
    }
    return true;
}

// What is wrong with the picture in the window, if anything.
std::string find_fault(const view_window_t& shown, extent_t size, const screen_view_t& screen) {
    const rect_t window = shown.area.place();
    if (window.extent() != size)
        return "the area has another size";
    const rect_t view(window.extent());
    const rect_t place = picture_place(picture_size, window.extent(), shown.view.mode(), 0.4F, 0.4F);
    // Where the picture is scaled, colours are mixed with their neighbours.
    const int32_t reach = place.extent() == picture_size ? 0 : place.width() * 2 < picture_size.width ? 4 : 1;
    bool has_upright = false;
    bool has_level = false;
    for (int32_t y = 0; y < view.bottom; ++y) {
        for (int32_t x = 0; x < view.right; ++x) {
            if (!place.contains_point({x, y}))
                continue;
            const uint32_t color = screen.color(window.top_left() + point_t{x, y});
            const point_t pixel = *shown.view.to_picture({x, y});
            if (!is_mixed_from(color, pixel, reach))
                return string_format("%i, %i shows %08x, not %i, %i", x, y, color, pixel.x, pixel.y).c_str();
            bool is_darker = false;
            for (const int shift : {0, 8, 16})
                is_darker |= (color >> shift & 255) + 20 < (flat_color(pixel) >> shift & 255);
            has_upright |= is_darker && std::abs(pixel.y - lines.y) > 10;
            has_level |= is_darker && std::abs(pixel.x - lines.x) > 10;
        }
    }
    if (!has_upright || !has_level)
        return "a line has vanished";
    if (place.top > 0 && (screen.color(window.top_left()) != 0x808080 ||
                          (screen.color({window.left, window.bottom - 1}) & 255) > 100))
        return "the background isn't dark at the bottom";
    return "";
}

// Without a graphics card, GL draws the same as cairo, only more slowly.
class gl_area_by : public testing::TestWithParam<drawn_by_t> {};
INSTANTIATE_TEST_SUITE_P(painters, gl_area_by, testing::Values(drawn_by_t::gl, drawn_by_t::cairo),
                         [](const auto& one) { return one.param == drawn_by_t::gl ? "gl" : "cairo"; });

TEST_P(gl_area_by, shows_the_pixel_that_a_point_is_mapped_to) {
    test_windows();
    view_window_t shown(GetParam());
    const auto picture = make_ref<remote_picture_t>(picture_size);
    finish(*picture, test_color);
    shown.view.show_picture(0, picture);
    shown.view.set_pan(0.4F, 0.4F);
    shown.window.show();

    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("view");
        screen_view_t screen(desktop);
        for (const extent_t size : {extent_t{640, 480}, {401, 299}, {203, 151}, {97, 113}}) {
            desktop.resize_window("view", size);
            for (const view_mode_t mode :
                 {view_mode_t::original, view_mode_t::shrink, view_mode_t::stretch}) {
                on_ui([&] { shown.view.set_mode(mode); });
                std::string fault;
                EXPECT_TRUE(eventually([&] {
                    screen.look();
                    on_ui([&] { fault = find_fault(shown, size, screen); });
                    return fault.empty();
                })) << size.width
                    << " x " << size.height << ", mode " << static_cast<int>(mode) << ": " << fault;
            }
        }
    });
}

// A session's life: pictures come without a pause, whatever happens to the window.
TEST_P(gl_area_by, shows_whole_pictures_while_its_window_is_used) {
    // Nothing else on the screen has such a colour.
    const auto color_of = [](uint32_t number) { return (number & 255) << 16 | (~number & 255) << 8 | 0x37; };
    const auto is_ours = [](uint32_t color) {
        return (color & 255) == 0x37 && (color >> 16 ^ 255) == (color >> 8 & 255);
    };
    test_windows();
    auto shown = std::make_unique<view_window_t>(GetParam());
    std::atomic<uint32_t> drawn = 0;
    shown->view.set_mode(view_mode_t::stretch);
    shown->view.on_drawn([&] { ++drawn; });
    shown->window.show();

    msg_port_t port(test_windows().thread); // that of the session's window
    port.open();
    const auto picture = make_ref<remote_picture_t>(extent_t{1280, 720});
    std::atomic<bool> is_over = false;
    std::atomic<uint32_t> finished = 0;
    std::thread session([&] {
        block_map_t all(picture->size());
        all.fill();
        while (!is_over) {
            const uint32_t pixel = color_of(++finished);
            surface_t& next = picture->hidden();
            for (int32_t y = 0; y < next.height(); ++y)
                std::fill_n(reinterpret_cast<uint32_t*>(next.row(y)), next.width(), pixel);
            picture->show(all);
            port.post([&] {
                if (shown)
                    shown->view.show_picture(0, picture);
            });
            std::this_thread::sleep_for(std::chrono::milliseconds(16));
        }
    });

    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("view");
        screen_view_t screen(desktop);
        // Some more pictures are drawn, and none is seen that isn't whole.
        const auto goes_on = [&] {
            const uint32_t before = drawn;
            const bool is_drawn = eventually([&] {
                screen.look();
                uint32_t color = 0;
                for (int32_t y = 0; y < 768; ++y) {
                    for (int32_t x = 0; x < 1024; ++x) {
                        const uint32_t pixel = screen.color({x, y});
                        if (!is_ours(pixel) || pixel == color)
                            continue;
                        EXPECT_EQ(color, 0U) << "two pictures at once";
                        color = pixel;
                    }
                }
                return drawn > before + 3 && color;
            });
            EXPECT_TRUE(is_drawn);
        };
        goes_on();
        for (int32_t step = 0; step < 10; ++step) {
            on_ui([&] { shown->window.resize({300 + step * 60, 700 - step * 60}); });
            goes_on();
        }

        // While nobody sees the window, pictures are finished and not drawn.
        const auto rests = [&] {
            return eventually([&] {
                const uint32_t drawn_before = drawn;
                const uint32_t finished_before = finished;
                return eventually([&] { return finished > finished_before + 10; }) && drawn == drawn_before;
            });
        };
        on_ui([&] { shown->window.hide(); });
        EXPECT_TRUE(rests()) << "hidden";
        on_ui([&] { shown->window.show(); });
        goes_on();
        on_ui([&] { gtk_window_iconify(GTK_WINDOW(shown->window.gtk())); });
        EXPECT_TRUE(rests()) << "iconified";
        on_ui([&] { shown->window.show(); });
        goes_on();

        std::unique_ptr<window_t> dialog;
        on_ui([&] {
            dialog = std::make_unique<window_t>(window_style_t{.title = "dialog", .size = {200, 150}});
            dialog->show();
        });
        desktop.wait_for_window("dialog");
        goes_on();
        on_ui([&] { dialog->set_full_screen(true); });
        EXPECT_TRUE(rests()) << "covered";
        on_ui([&] { dialog.reset(); });
        goes_on();
        on_ui([&] { shown.reset(); });
        const uint32_t finished_then = finished;
        EXPECT_TRUE(eventually([&] { return finished > finished_then + 3; }));
    });
    is_over = true;
    session.join();
}

TEST_P(gl_area_by, keeps_its_picture_in_another_window) {
    test_windows();
    view_window_t shown(GetParam());
    const auto picture = make_ref<remote_picture_t>(extent_t{64, 64});
    finish(*picture, [](point_t) { return 0x123456; });
    shown.view.set_mode(view_mode_t::stretch);
    shown.view.show_picture(0, picture);
    shown.window.show();
    window_t other({.title = "other", .size = {300, 300}});
    use_windows([&](test_desktop_t& desktop) {
        screen_view_t screen(desktop);
        const auto shows_it = [&](const char* window) {
            return screen.shows(desktop.wait_for_window(window).center(), 0x123456);
        };
        EXPECT_TRUE(shows_it("view"));
        on_ui([&] {
            shown.window.hide();
            other.set_content(shown.area);
            other.show();
        });
        EXPECT_TRUE(shows_it("other"));
    });
}

TEST_P(gl_area_by, shows_both_pointers) {
    test_windows();
    view_window_t shown(GetParam());
    const auto picture = make_ref<remote_picture_t>(extent_t{400, 300});
    finish(*picture, [](point_t) { return 0x0000FF; });
    const auto shape = make_ref<cursor_shape_t>();
    shape->image = surface_t({16, 20}, pixel_format_t::x8r8g8b8);
    shape->hotspot = {3, 5};
    // Half translucent red, multiplied by its alpha.
    fill(shape->image, [](point_t at) { return at.x < 8 ? 0xFFFF8000 : 0x80800000; });
    shown.view.show_picture(0, picture);
    shown.view.set_pointer_shape(shape);
    shown.view.set_pointer_place(point_t{100, 100});
    shown.window.show();

    use_windows([&](test_desktop_t& desktop) {
        const point_t corner = desktop.wait_for_window("view").top_left();
        const point_t pointer = corner + point_t{100 - 3, 100 - 5};
        screen_view_t screen(desktop);
        const auto shows = [&](point_t at, uint32_t color) { return screen.shows(pointer + at, color); };
        EXPECT_TRUE(shows({0, 0}, 0x0000FF)) << "the view isn't active yet";
        on_ui([&] { shown.view.set_active(true); });
        EXPECT_TRUE(shows({0, 0}, 0xFF8000));
        EXPECT_TRUE(shows({15, 19}, 0x80007F));
        EXPECT_TRUE(shows({16, 19}, 0x0000FF));
        on_ui([&] { shown.view.set_pointer_place({}); });
        EXPECT_TRUE(shows({0, 0}, 0x0000FF));

        desktop.move(corner + point_t{200, 200});
        x_dispatcher_t x11(desktop.display().c_str());
        ref_ptr<cursor_shape_t> own;
        EXPECT_TRUE(eventually([&] {
            own = capture_pointer(x11);
            return own->image.size() == shape->image.size();
        }));
        EXPECT_EQ(own->hotspot, shape->hotspot);
        for (const point_t at : {point_t{0, 0}, {15, 19}}) {
            for (int byte = 0; byte < 4; ++byte) // GDK rounds down
                EXPECT_NEAR(own->image.pixel(at.x, at.y)[byte], shape->image.pixel(at.x, at.y)[byte], 1);
        }
        on_ui([&] { shown.view.set_pointer_shape({}); }); // an arrow
        EXPECT_TRUE(eventually([&] { return capture_pointer(x11)->image.size() != shape->image.size(); }));
    });
}

TEST(gl_area, tells_what_the_user_does) {
    test_windows();
    std::string events;
    view_window_t shown;
    shown.area.on_button([&](const area_button_t& event) {
        events += string_format("button %u %s at %i, %i; ",
                                event.button,
                                event.is_down ? "down" : "up",
                                event.at.x,
                                event.at.y)
                      .c_str();
        return true;
    });
    shown.area.on_wheel([&](const area_wheel_t& event) {
        events += string_format("wheel %i; ", event.steps.y).c_str();
        return true;
    });
    shown.area.on_key([&](const area_key_t& event) {
        events += string_format("key %S %s; ", event.text, event.is_down ? "down" : "up").c_str();
        return true;
    });
    shown.window.show();
    use_windows([&](test_desktop_t& desktop) {
        const point_t corner = desktop.wait_for_window("view").top_left();
        desktop.click(corner + point_t{30, 40});
        desktop.click(corner + point_t{30, 40}); // a double click
        desktop.click(corner + point_t{30, 40}, 3);
        desktop.click(corner + point_t{30, 40}, 4);
        desktop.press("x");
        const std::string expected =
            "button 1 down at 30, 40; button 1 up at 30, 40; button 1 down at 30, 40; button 1 up at 30, 40; "
            "button 3 down at 30, 40; button 3 up at 30, 40; wheel -1; key x down; key x up; ";
        std::string last;
        EXPECT_TRUE(eventually([&] {
            on_ui([&] { last = events; });
            return last == expected;
        })) << last;
    });
}

// On thin clients, in virtual machines and through other programs' screens.
TEST(gl_area, shows_the_picture_without_gl) {
    using server_t = test_desktop_t::server_t;
    struct {
        const char* missing;
        server_t server;
        std::string variable;
    } const cases[] = {
        {"a graphics card", server_t::plain, ""},
        {"the library", server_t::plain, "LD_LIBRARY_PATH="},
        {"the driver", server_t::plain, "LIBGL_DRIVERS_PATH="},
        {"GLX", server_t::no_gl, ""},
    };
    for (const auto& [missing, server, variable] : cases) {
        test_desktop_t desktop({800, 600}, server);
        const std::string folder = desktop.path("broken");
        std::filesystem::create_directory(folder);
        for (const char* name : {"", ".0", ".0.0.0"})
            write_file(folder + "/libgtkglext-x11-1.0.so" + name, "not a library");
        std::vector<std::string> environment;
        if (!variable.empty())
            environment.push_back(variable + folder);
        const child_process_t program =
            desktop.start({HELPERS "/gl_area_helper", desktop.path("log")}, environment);
        const rect_t window = desktop.wait_for_window("drawn");
        EXPECT_EQ(desktop.pixel(window.center()), "#123456") << "without " << missing;
    }
}

} // namespace
} // namespace app
