#include "display/view_port.h"

#include <gtest/gtest.h>

#include <random>

namespace app {
namespace {

struct test_surface_t : render_surface_t {
    extent_t size() const override { return view; }
    void on_draw(callable_t<void(painter_t&)> /*draw*/, callable_t<void()> p) override { presented = p; }
    void request_draw() override { ++requests; }
    void set_pointer(const ref_ptr<cursor_shape_t>& /*shape*/) override {}

    extent_t view;
    uint32_t requests = 0;
    callable_t<void()> presented;
};

TEST(view_port, places_the_picture) {
    using enum view_mode_t;
    struct {
        extent_t picture, view;
        view_mode_t mode;
        rect_t place;
    } const cases[] = {
        {{100, 50}, {300, 201}, original, {100, 75, 200, 125}},
        {{100, 50}, {300, 201}, shrink, {100, 75, 200, 125}},
        {{100, 50}, {300, 201}, stretch, {0, 25, 300, 175}},
        {{400, 100}, {300, 200}, original, {-100, 50, 300, 150}}, // panned to its right end
        {{400, 100}, {300, 200}, shrink, {0, 62, 300, 137}},
        {{400, 800}, {300, 200}, stretch, {100, 0, 200, 200}},
        {{32767, 1}, {100, 100}, shrink, {0, 49, 100, 50}}, // never nothing
        {{1, 1}, {1, 1}, stretch, {0, 0, 1, 1}},
    };
    for (const auto& [picture, view, mode, place] : cases)
        EXPECT_EQ(picture_place(picture, view, mode, 1, 0), place)
            << picture.width << " x " << picture.height << ", mode " << static_cast<int>(mode);
}

TEST(view_port, maps_every_point_to_a_pixel) {
    test_surface_t surface;
    surface.view = {300, 200};
    view_port_t view(surface);
    EXPECT_FALSE(view.to_picture({0, 0}));
    view.show_picture(3, make_ref<remote_picture_t>(extent_t{100, 50}));
    EXPECT_FALSE(view.to_picture({0, 0})) << "another monitor is shown";
    view.select_monitor(3);
    EXPECT_FALSE(view.to_picture({0, 0})) << "nobody has seen it yet";
    surface.presented();
    view.set_mode(view_mode_t::stretch); // 25 pixels are free above and below
    EXPECT_EQ(view.to_picture({0, 25}), point_t(0, 0));
    EXPECT_EQ(view.to_picture({2, 27}), point_t(0, 0));
    EXPECT_EQ(view.to_picture({3, 28}), point_t(1, 1));
    EXPECT_EQ(view.to_picture({299, 174}), point_t(99, 49));
    EXPECT_EQ(view.to_picture({150, 0}), point_t(50, 0)) << "the nearest, above the picture";
    EXPECT_EQ(view.to_picture({-5, 5000}), point_t(0, 49));
    view.select_monitor(-1);
    EXPECT_FALSE(view.to_picture({0, 0}));
}

TEST(view_port, pans_only_what_is_larger) {
    test_surface_t surface;
    surface.view = {300, 200};
    view_port_t view(surface);
    view.show_picture(0, make_ref<remote_picture_t>(extent_t{400, 100}));
    view.set_mode(view_mode_t::original);
    surface.presented();
    const uint32_t before = surface.requests;
    view.set_pan(0, 0.7F);
    EXPECT_EQ(surface.requests, before);
    view.set_pan(0.5F, 0.7F);
    EXPECT_EQ(surface.requests, before + 1);
    EXPECT_EQ(view.to_picture({0, 50}), point_t(50, 0));
}

// The pointer jumps to it, and the view would follow.
TEST(view_port, rests_below_a_finger) {
    test_surface_t surface;
    surface.view = {300, 200};
    view_port_t view(surface);
    view.show_picture(0, make_ref<remote_picture_t>(extent_t{1000, 100}));
    view.set_mode(view_mode_t::original);
    surface.presented();
    constexpr point_t place = {290, 50};
    view.set_pan(1, 0);
    view.set_pressed(true);
    EXPECT_EQ(view.to_picture(place), point_t(290, 0));
    view.set_pan(0.9F, 0);
    EXPECT_EQ(view.to_picture(place), point_t(290, 0)) << "it trembles";
    view.set_pressed(false);
    view.set_pan(0.07F, 0); // as for one that comes down near the left edge
    view.set_pressed(true);
    EXPECT_EQ(view.to_picture(place), point_t(290, 0));
    view.set_pressed(false);

    view.set_pan(1, 0);
    surface.presented();
    view.set_pressed(true);
    EXPECT_EQ(view.to_picture(place), point_t(990, 0)) << "he has seen where a mouse has moved it";
    view.set_pan(0, 0);
    EXPECT_EQ(view.to_picture(place), point_t(290, 0)) << "he pulls something along";
}

TEST(view_port, shows_the_other_pointer_while_it_is_used) {
    using enum remote_pointer_mode_t;
    struct {
        remote_pointer_mode_t mode;
        bool is_idle;
        bool is_seen;
    } const cases[] = {
        {automatic, false, true}, {automatic, true, false}, {shown, true, true}, {hidden, false, false}};
    for (const auto& [mode, is_idle, is_seen] : cases) {
        test_surface_t surface;
        view_port_t view(surface);
        view.set_active(true);
        view.set_pointer_place(point_t{1, 1});
        view.set_pointer_mode(mode);
        view.set_pointer_place(point_t{1, 1}, is_idle);
        const uint32_t before = surface.requests;
        view.set_pointer_place({}); // a new picture is needed only where the pointer was seen
        EXPECT_EQ(surface.requests > before, is_seen) << static_cast<int>(mode) << ", " << is_idle;
    }
}

} // namespace
} // namespace app
