/*
 * Drives a painter through random changes and compares its window with what a new painter makes of
 * the same state. The window is an image in memory: the view port's callbacks are stored by
 * on_draw(), and show() runs them around present(). So a view port has to be attached before the
 * first show().
 */
#include "display/cairo_painter.h"

#include <cairo.h>
#include <gtest/gtest.h>

#include <cstring>

#include "display/test_pictures.h"
#include "display/view_port.h"

namespace app {
namespace {

class test_window_t : public render_surface_t {
public:
    explicit test_window_t(extent_t size) { resize(size); }
    ~test_window_t() override { cairo_surface_destroy(pixels_); }

    // The old image is null the first time, which cairo accepts. A new image starts out black, so
    // whoever resizes must report the whole window as lost.
    void resize(extent_t size) {
        cairo_surface_destroy(
            std::exchange(pixels_, cairo_image_surface_create(CAIRO_FORMAT_RGB24, size.width, size.height)));
        size_ = size;
    }
    // The order is that of a real frame: the items are gathered, then presented, and only then is
    // the view port told that it is done.
    void show(cairo_painter_t& painter, std::vector<rect_t> lost = {}) {
        draw_(painter);
        cairo_t* const cairo = cairo_create(pixels_);
        painter.present(cairo, lost);
        cairo_destroy(cairo);
        presented_();
    }
    // Paints the area black, the colour a new context starts with, so a painter that doesn't
    // restore it is found out.
    void lose(const rect_t& area) {
        cairo_t* const cairo = cairo_create(pixels_);
        cairo_rectangle(cairo, area.left, area.top, area.width(), area.height());
        cairo_fill(cairo);
        cairo_destroy(cairo);
    }
    std::vector<uint32_t> colors() const {
        // Drawing that cairo still holds back must reach the memory before it is read. The copy
        // relies on rows without padding, which four bytes a pixel give.
        cairo_surface_flush(pixels_);
        std::vector<uint32_t> colors(static_cast<size_t>(size_.width) * static_cast<size_t>(size_.height));
        std::memcpy(colors.data(), cairo_image_surface_get_data(pixels_), colors.size() * 4);
        for (uint32_t& color : colors)
            color &= color_bits;
        return colors;
    }

    extent_t size() const override { return size_; }
    void on_draw(callable_t<void(painter_t&)> draw, callable_t<void()> presented) override {
        draw_ = std::move(draw);
        presented_ = std::move(presented);
    }
    // Nothing to do, as the test calls show() itself after each step.
    void request_draw() override {}
    void set_pointer(const ref_ptr<cursor_shape_t>& /*shape*/) override {}

private:
    extent_t size_;
    cairo_surface_t* pixels_ = nullptr;
    callable_t<void(painter_t&)> draw_;
    callable_t<void()> presented_;
};

int largest_difference(const std::vector<uint32_t>& a, const std::vector<uint32_t>& b) { // of a channel
    // Different sizes count as the largest difference, which also keeps the loop from reading past
    // the shorter list. For 0x102030 and 0x102233 the channels differ by 0, 2 and 3, so the result
    // is 3.
    int largest = a.size() == b.size() ? 0 : 255;
    for (size_t i = 0; i < a.size() && largest < 255; ++i) {
        for (const int shift : {0, 8, 16})
            largest = std::max(
                largest,
                std::abs(static_cast<int>(a[i] >> shift & 255) - static_cast<int>(b[i] >> shift & 255)));
    }
    return largest;
}

// It draws only what differs from the frame before. A fresh one draws everything: both must look the same,
// but for how scaled colours are rounded.
TEST(cairo_painter, shows_the_same_whatever_has_changed) {
    // The fixed seed makes each run take the same steps, so the life and step in a failure's
    // message can be found again.
    std::mt19937 random(1);
    const auto below = [&](int32_t n) { return static_cast<int32_t>(random() % static_cast<uint32_t>(n)); };
    // At least one pixel in size, but it may lie partly or wholly outside the window or the
    // picture.
    const auto anywhere = [&] { return rect_t({below(300), below(250)}, {1 + below(120), 1 + below(90)}); };
    for (int life = 0; life < 20; ++life) {
        test_window_t window({200 + below(200), 150 + below(200)});
        view_port_t view(window);
        const auto picture = make_ref<remote_picture_t>(extent_t{100 + below(600), 80 + below(400)});
        view.show_picture(0, picture);
        view.set_active(true);
        const auto painter = make_ref<cairo_painter_t>();
        for (int step = 0; step < 30; ++step) {
            std::vector<rect_t> lost;
            // Two of the eight numbers, 6 and 7, lead to the default case, so new pixels come
            // twice as often as any other change.
            switch (below(8)) {
            case 0:
                view.set_mode(static_cast<view_mode_t>(below(3)));
                break;
            case 1:
                view.set_pan(static_cast<float>(below(10)) / 10, static_cast<float>(below(10)) / 10);
                break;
            case 2: {
                const auto shape = make_ref<cursor_shape_t>();
                shape->image = surface_t({1 + below(40), 1 + below(40)}, pixel_format_t::x8r8g8b8);
                // Each byte is 100, alpha too: a translucent grey, whose colours don't exceed
                // their alpha. What lies behind the pointer must therefore be drawn as well.
                std::memset(shape->image.row(0),
                            100,
                            static_cast<size_t>(shape->image.stride()) *
                                static_cast<size_t>(shape->image.height()));
                view.set_pointer_shape(shape);
                break;
            }
            case 3:
                view.set_pointer_place(anywhere().top_left(), below(3) == 0);
                break;
            case 4:
                window.resize({200 + below(200), 150 + below(200)});
                lost.emplace_back(window.size());
                break;
            case 5:
                lost.push_back(anywhere());
                window.lose(lost.back());
                break;
            default: {
                rect_t area;
                // An area that misses the picture changes nothing, and the step then checks a
                // frame that stays the same.
                if (!rect_intersect(anywhere(), rect_t(picture->size()), &area))
                    break;
                surface_t& next = picture->hidden();
                draw_noise(next, area, random);
                block_map_t drawn(picture->size());
                for (int32_t y = area.top; y < area.bottom; ++y) {
                    // Each block that the noise touches must be marked, even if only by one pixel,
                    // as the painter draws no others of an unchanged view.
                    for (int32_t x = area.left; x < area.right; ++x)
                        drawn.row(static_cast<uint32_t>(y / block_size))[x / block_size] = 1;
                }
                picture->show(drawn);
            }
            }
            window.show(*painter, lost);
            // The colours are copied first, because the new painter draws over the same window.
            // The old painter goes on from there in the next step, with its own surface untouched.
            const auto seen = window.colors();
            window.show(*make_ref<cairo_painter_t>());
            ASSERT_LE(largest_difference(seen, window.colors()), 2) << "life " << life << ", step " << step;
        }
    }
}

} // namespace
} // namespace app
