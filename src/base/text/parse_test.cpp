/*
 * Checks the number and boolean readers against tables of valid and invalid texts, including
 * signs, blanks, a C-style prefix and the limits of the types. A failed number must also leave the
 * output alone.
 */
#include "base/text/parse.h"

#include <gtest/gtest.h>

namespace base {
namespace {

TEST(parse, takes_numbers_and_booleans_as_settings_write_them) {
    const struct {
        const char* text;
        bool valid;
        uint32_t value;
    } numbers[] = {
        {"", false, 0},
        {"#", true, 0},
        {"#fF", true, 255},
        {"#fg", false, 0},
        {"0042", true, 42},
        {"4a", false, 0},
        {"-1", false, 0},
        {"+1", false, 0},
        {" 1", false, 0},
        {"0x10", false, 0},
        {"#-1", false, 0},
        {"4294967295", true, 4294967295},
        {"4294967296", false, 0},
    };
    for (const auto& c : numbers) {
        // 7 is the value of no row, so a failure that wrote to the output would show.
        uint32_t value = 7;
        EXPECT_EQ(string_parse_uint32(c.text, value), c.valid) << c.text;
        EXPECT_EQ(value, c.valid ? c.value : 7) << c.text;
    }
    uint16_t small;
    // The greatest 16-bit number passes, and one more is refused rather than cut to 0.
    EXPECT_TRUE(string_parse_uint16("65535", small));
    EXPECT_FALSE(string_parse_uint16("65536", small));

    const struct {
        const char* text;
        bool valid, value;
    } booleans[] = {
        {"true", true, true},
        {"t", true, true},
        {"false", true, false},
        {"f", true, false},
        {"1", true, true},
        {"#1", true, true},
        {"0", true, false},
        {"2", false, false},
        {"True", false, false},
        {"", false, false},
    };
    for (const auto& c : booleans) {
        // Invalid rows expect false, which is what the output starts with.
        bool value = false;
        EXPECT_EQ(string_parse_bool(c.text, value), c.valid) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
    }
}

} // namespace
} // namespace base
