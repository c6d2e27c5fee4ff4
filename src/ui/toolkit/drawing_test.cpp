#include "ui/toolkit/drawing.h"

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gtest/gtest.h>

#include "base/errors/exception.h"

namespace app {
namespace {

TEST(drawing, takes_the_colour_and_size_of_its_place) {
    const picture_t picture = to_picture({"check", 48, rgb(255, 0, 0)});
    EXPECT_EQ(picture.size(), (extent_t{48, 48}));
    const uint8_t* const pixels = gdk_pixbuf_get_pixels(picture.pixbuf());
    int coloured = 0;
    for (int i = 0; i < 48 * 48; ++i) {
        if (pixels[4 * i + 3] < 255)
            continue;
        ++coloured;
        EXPECT_EQ(rgb(pixels[4 * i], pixels[4 * i + 1], pixels[4 * i + 2]), rgb(255, 0, 0));
    }
    EXPECT_GT(coloured, 20);
    EXPECT_THROW(to_picture({"missing"}), file_not_found_exception_t);
}

} // namespace
} // namespace app
