/*
 * Checks string_format in three ways: fixed examples, random integer formats compared with
 * snprintf, and run-time formats that don't fit their arguments. The fixed examples are checked
 * against their arguments when compiling; the others have to go through runtime_format to get past
 * that check.
 */
#include "base/text/format.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <random>

namespace base {
namespace {

TEST(string_format, writes_texts_and_numbers) {
    const string_t key = "key";
    EXPECT_EQ(string_format("%S=%i", key, 5), "key=5");
    EXPECT_EQ(string_format("%s|%-5s|%5S|%.2s|%c|%%S", "a", "b", key, "cdef", 'x'), "a|b    |  key|cd|x|%S");
    EXPECT_EQ(string_format("%s", static_cast<const char*>(nullptr)), "");
    // Each argument is read in its own size, so no length letters are needed for small types.
    EXPECT_EQ(string_format("%u %i", static_cast<uint8_t>(200), static_cast<int8_t>(-100)), "200 -100");
    EXPECT_EQ(string_format("%.2f MB, %5.1f%%", 1.005e1, 99.44), "10.05 MB,  99.4%");
    EXPECT_EQ(string_format("%S", string_t(5000, 'x')), string_t(5000, 'x'));
    // Each half fits the 512 bytes of the output's buffer, both together don't: the second piece
    // makes it move.
    EXPECT_EQ(string_format("%s%s", string_t(500, 'x'), string_t(500, 'y')),
              string_t(500, 'x') + string_t(500, 'y'));
}

// The C library is the truth for every mixture of flags, width and precision.
TEST(string_format, agrees_with_the_c_library_on_integers) {
    // The fixed seed gives the same cases on every run, so a failure can be repeated.
    std::mt19937_64 random(1);
    const char* const flags[] = {"", "-", "0", "+", " ", "#", "-0", "+0", "#0", " 0", "-+"};
    const char* const widths[] = {"", "1", "5", "12", "30"};
    const char* const precisions[] = {"", ".0", ".3", ".15"};
    for (int i = 0; i < 50000; ++i) {
        // The random shift gives numbers of every length, and about one in eight is made 0, for
        // which precision and "#" have rules of their own.
        const uint64_t value = random() >> random() % 64 & (random() % 8 ? ~uint64_t{0} : 0);
        const char conversion = "diuxXo"[random() % 6];
        const std::string flag = flags[random() % std::size(flags)];
        const std::string body =
            flag + widths[random() % std::size(widths)] + precisions[random() % std::size(precisions)];
        // Enough for the widest field, 30, and for the 22 octal digits of a 64-bit number.
        char expected[64];

        const std::string wide = "%" + body + "ll" + conversion;
        std::snprintf(expected, sizeof(expected), wide.c_str(), value);
        ASSERT_EQ(string_format(runtime_format(wide.c_str()), value), expected) << wide << " " << value;

        // "hh" cuts the int to one byte on both sides: 200 is -56 with "d" and 200 with "u".
        const std::string narrow = "%" + body + "hh" + conversion;
        std::snprintf(expected, sizeof(expected), narrow.c_str(), static_cast<int>(value));
        ASSERT_EQ(string_format(runtime_format(narrow.c_str()), static_cast<int>(value)), expected) << narrow;
    }
}

// A translated text may be wrong; the user then sees where, and nothing else happens.
TEST(string_format, shows_conversions_that_do_not_fit) {
    EXPECT_EQ(string_format(runtime_format("%s has %u"), "a", "b"), "a has %u");
    EXPECT_EQ(string_format(runtime_format("%i %i"), 1), "1 %i");
    // No conversion here is valid, so the argument stays unused and the text is unchanged.
    EXPECT_EQ(string_format(runtime_format("100%, %k %"), 1), "100%, %k %");
    // "%n" is no conversion here, and the width is above the limit of 9999.
    EXPECT_EQ(string_format(runtime_format("%n%9999999999s|"), "a", "b"), "%n%9999999999s|");
    // The refused conversion uses up no argument, so "%zf" writes 0.5, not 1.0.
    EXPECT_EQ(string_format(runtime_format("%.9999999999f %zf"), 0.5, 1.0), "%.9999999999f 0.500000");
}

} // namespace
} // namespace base
