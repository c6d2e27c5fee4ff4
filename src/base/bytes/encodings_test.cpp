/*
 * Checks both encodings against fixed texts, in both directions and with input that must be
 * refused.
 */
#include "base/bytes/encodings.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(hex, is_written_in_lower_case_and_read_in_both) {
    EXPECT_EQ(blob_to_hex(blob_t()), "(null)");
    EXPECT_EQ(blob_to_hex(blob_alloc(0)), "");
    EXPECT_EQ(blob_to_hex(blob_from_hex("00AB10fF")), "00ab10ff");
    // Among these are an odd length, a bad digit in either place, and a blank, prefix and sign
    // that other number parsers accept.
    for (const char* text : {"", "(null)", "abc", "zz", "1z", " 1", "0x", "+1"})
        EXPECT_FALSE(blob_from_hex(text).is_set()) << text;
}

TEST(base32, agrees_with_the_standard) {
    // Lengths 0 to 6 leave every possible remainder of bits; the last pair has bytes with the top
    // bit set.
    const std::pair<char_view_t, char_view_t> pairs[] = {
        {"", ""},
        {"f", "MY"},
        {"fo", "MZXQ"},
        {"foo", "MZXW6"},
        {"foob", "MZXW6YQ"},
        {"fooba", "MZXW6YTB"},
        {"foobar", "MZXW6YTBOI"},
        {"\xff\xfe\xfd\xfc\xfb\xfa", "777P37H37I"},
    };
    for (const auto& [bytes, characters] : pairs) {
        EXPECT_EQ(text_of(base32_encode(blob_t(bytes_of(bytes)))), characters);
        EXPECT_EQ(text_of(base32_decode(blob_t(bytes_of(characters)))), bytes);
    }
    // A lone "M" has only 5 bits, too few for a byte.
    for (const char_view_t wrong : {"M", "MZXW6===", "mzxw6", "MZXW1"})
        EXPECT_EQ(base32_decode(blob_t(bytes_of(wrong))), blob_alloc(0)) << wrong;
}

} // namespace
} // namespace base
