#include "base/system/color.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(color, packs_into_words) {
    constexpr color_t color{1, 2, 3, 4};
    EXPECT_EQ(color.to_argb(), 0x04010203u);
    EXPECT_EQ(color_t::from_argb(0x04010203), color);
    EXPECT_EQ(pixel_swap_red_blue(0x04010203), 0x04030201u);
    EXPECT_EQ(color_t::grey(128, 255).to_argb(), 0xFF808080u);
    color_t half;
    half.set_alpha_f(0.5f);
    EXPECT_EQ(half, (color_t{0, 0, 0, 127}));
}

TEST(color, is_laid_over_another) {
    const struct {
        const char* what;
        color_t source, destination, result;
    } cases[] = {
        {"opaque", {1, 2, 3, 255}, {9, 9, 9, 99}, {1, 2, 3, 255}},
        {"transparent", {1, 2, 3, 0}, {7, 8, 9, 255}, {7, 8, 9, 255}},
        {"half", {255, 0, 0, 128}, {0, 0, 255, 255}, {128, 0, 127, 255}},
        {"onto nothing", {10, 20, 30, 40}, {}, {10, 20, 30, 40}},
        {"nothing onto nothing", {}, {1, 2, 3, 0}, {1, 2, 3, 0}},
        {"white onto nearly transparent white",
         {255, 255, 255, 100},
         {255, 255, 255, 1},
         {255, 255, 255, 100}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        color_t color = c.destination;
        color.blend_over(c.source);
        EXPECT_EQ(color.to_string(), c.result.to_string());
        EXPECT_EQ(c.source.blend_onto_pixel(pixel_swap_red_blue(c.destination.to_argb())),
                  pixel_swap_red_blue(c.result.to_argb()));
    }
}

TEST(color, is_read_and_written_as_settings_keep_it) {
    const struct {
        const char *text, *written; // null: refused
    } cases[] = {
        {"#FF0000", "#FF0000FF"},
        {"#ff000080", "#FF000080"},
        {"#12345678AB", "#12345678"},
        {"#12345678zz", "#12345678"},
        {"#FF000", nullptr},
        {"#FF0000F", nullptr},
        {"FF0000FF", nullptr},
        {"#GG0000", nullptr},
        {"#-F0000", nullptr},
        {"", nullptr},
        {"#", nullptr},
    };
    for (const auto& c : cases) {
        color_t color{1, 2, 3, 4};
        EXPECT_EQ(string_parse_color(c.text, color), c.written != nullptr) << c.text;
        EXPECT_EQ(color.to_string(), c.written ? c.written : "#01020304") << c.text;
    }
}

} // namespace
} // namespace base
