#include "display/view_port.h"

#include <gtest/gtest.h>

#include <random>

namespace app {
namespace {

struct test_surface_t : render_surface_t {
    extent_t size() const override { return view; }
    void on_draw(callable_t<void(gl_painter_t&)> /*draw*/, callable_t<void()> /*presented*/) override {}
    void request_draw() override { ++requests; }
    void set_pointer(const ref_ptr<cursor_shape_t>& /*shape*/) override {}

    extent_t view;
    uint32_t requests = 0;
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
    const uint32_t before = surface.requests;
    view.set_pan(0, 0.7F);
    EXPECT_EQ(surface.requests, before);
    view.set_pan(0.5F, 0.7F);
    EXPECT_EQ(surface.requests, before + 1);
    EXPECT_EQ(view.to_picture({0, 50}), point_t(50, 0));
}

TEST(view_texture, finds_few_rectangles_for_marked_blocks) {
    block_map_t all({1000, 500});
    all.fill();
    EXPECT_EQ(marked_rects(all), std::vector{rect_t(0, 0, 1000, 500)});

    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        const extent_t size = {static_cast<int32_t>(1 + random() % 200),
                               static_cast<int32_t>(1 + random() % 200)};
        block_map_t blocks(size);
        for (uint32_t y = 0; y < blocks.rows(); ++y)
            for (uint32_t x = 0; x < blocks.columns(); ++x)
                blocks.row(y)[x] = random() % 3 ? 255 : 0;
        const std::vector<rect_t> rects = marked_rects(blocks);
        for (int32_t y = 0; y < size.height; ++y) {
            for (int32_t x = 0; x < size.width; ++x) { // each pixel once, or not at all
                const auto count = std::ranges::count_if(rects, [&](const rect_t& rect) {
                    return rect.contains_point({x, y});
                });
                ASSERT_EQ(count, blocks.row(y / block_size)[x / block_size] ? 1 : 0);
            }
        }
        for (const rect_t& rect : rects)
            ASSERT_TRUE(rect_t(size).contains_rect(rect));
    }
}

} // namespace
} // namespace app
