#include "desktop/picture.h"

#include <gdk-pixbuf/gdk-pixbuf.h>
#include <gtest/gtest.h>

#include "base/errors/log.h"
#include "base/files/test_support.h"

namespace app {
namespace {

picture_t chequered(extent_t size) {
    std::vector<uint8_t> pixels(static_cast<size_t>(size.width) * size.height * 4, 255);
    for (size_t i = 0; i < pixels.size(); i += 8)
        pixels[i] = 0;
    return {size, pixels.data(), size.width * 4};
}

TEST(picture, survives_png) {
    const picture_t picture = chequered({32, 24});
    const blob_t png = picture.to_png();
    const picture_t again = decode_picture(png);
    EXPECT_EQ(again.size(), (extent_t{32, 24}));
    EXPECT_EQ(again.to_png(), png);

    const scratch_dir_t dir;
    log_set_file_path(dir / "log");
    ASSERT_TRUE(picture.save_png(dir / "a.png"));
    EXPECT_EQ(load_picture(dir / "a.png").to_png(), png);
    EXPECT_FALSE(picture.save_png(dir / "missing/a.png"));
    EXPECT_FALSE(load_picture(dir / "missing.png").is_set());
}

TEST(picture, stands_as_the_camera_was_held) {
    const scratch_dir_t dir;
    gchar* bytes = nullptr;
    gsize size = 0;
    const picture_t picture = chequered({32, 24});
    ASSERT_TRUE(gdk_pixbuf_save_to_buffer(picture.pixbuf(), &bytes, &size, "jpeg", nullptr, nullptr));
    std::string photo(bytes, size);
    g_free(bytes);
    constexpr char turned_right[] = "\xff\xe1\0\x22"
                                    "Exif\0\0II*\0\x08\0\0\0"
                                    "\x01\0\x12\x01\x03\0\x01\0\0\0\x06\0\0\0\0\0\0\0";
    photo.insert(2, turned_right, sizeof turned_right - 1);
    write_file(dir / "photo.jpg", photo);
    EXPECT_EQ(load_picture(dir / "photo.jpg").size(), (extent_t{24, 32}));
}

TEST(picture, fits_into_a_room) {
    EXPECT_EQ(chequered({32, 24}).fitted({16, 16}).size(), (extent_t{16, 12}));
    EXPECT_EQ(chequered({1, 1000}).fitted({10, 10}).size(), (extent_t{1, 10}));
    EXPECT_FALSE(picture_t().fitted({10, 10}).is_set());
}

TEST(picture, takes_only_small_ones_of_known_formats_from_others) {
    const scratch_dir_t dir;
    log_set_file_path(dir / "log");
    EXPECT_TRUE(decode_picture(chequered({4096, 2}).to_png()).is_set());
    EXPECT_FALSE(decode_picture(chequered({4097, 2}).to_png()).is_set());
    EXPECT_FALSE(decode_picture({}).is_set());
    const picture_t whole = chequered({32, 24});
    const blob_t png = whole.to_png();
    for (uint32_t size = 0; size < png.size(); ++size) { // what is missing stays empty
        const picture_t cut = decode_picture(png.slice(0, size));
        for (int32_t i = 0; cut.is_set() && i < 32 * 24 * 4; ++i) {
            const uint8_t pixel = gdk_pixbuf_get_pixels(cut.pixbuf())[i];
            ASSERT_TRUE(pixel == 0 || pixel == gdk_pixbuf_get_pixels(whole.pixbuf())[i]) << size << " " << i;
        }
    }
    const char_view_t bitmap =
        "BM\x46\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\x02\0\0\0\x02\0\0\0\x01\0\x18\0\0\0\0\0\x10\0\0\0";
    EXPECT_FALSE(decode_picture(bytes_of(bitmap)).is_set());
    EXPECT_FALSE(decode_picture(bytes_of("<svg xmlns='http://www.w3.org/2000/svg'/>")).is_set());

    // A header that promises more than it has, and bytes that flip.
    for (uint32_t at = 8; at < png.size(); ++at) {
        blob_t wrong(png.bytes());
        wrong.writable()[at] ^= 0x80;
        decode_picture(wrong);
    }
}

// Grey, and of 4096 x 4096 pixels. Its scans have no data, which counts as 0.
std::string progressive_jpeg(int scans) {
    using namespace std::string_literals;
    std::string jpeg = "\xff\xd8\xff\xdb\0\x43\0"s + std::string(64, '\x01') +
                       "\xff\xc2\0\x0b\x08\x10\0\x10\0\x01\x01\x11\0"s + // its size
                       "\xff\xc4\0\x14\0\x01"s + std::string(16, '\0');  // the only code means 0
    for (int i = 0; i < scans; ++i)
        jpeg += "\xff\xda\0\x08\x01\x01\0\0\0\0"s;
    return jpeg + "\xff\xd9";
}

// A thousand of them would take the window's thread for minutes.
TEST(picture, is_not_drawn_in_any_number_of_scans) {
    const scratch_dir_t dir;
    log_set_file_path(dir / "log");
    EXPECT_TRUE(decode_picture(bytes_of(progressive_jpeg(2))).is_set());
    EXPECT_FALSE(decode_picture(bytes_of(progressive_jpeg(20))).is_set());
}

} // namespace
} // namespace app
