/*
 * Checks the escaping of configuration texts, both ways of reading them back, and percent_encode.
 * The round trip shows that what config_escape writes is read alike by both readers; the table
 * shows where they differ.
 */
#include "base/text/escape.h"

#include <gtest/gtest.h>

#include "base/text/percent.h"

namespace base {
namespace {

TEST(escape, keeps_a_text_on_one_line_and_gives_it_back) {
    const string_t text = "a\tb\r\nc \"d\" \\n \x01 é";
    EXPECT_EQ(config_escape(text), "a\\tb\\r\\nc \"d\" \\\\n \x01 é");
    EXPECT_EQ(string_unescape(config_escape(text)), text);
    EXPECT_EQ(config_unescape(config_escape(text)), text);
}

TEST(escape, passes_malformed_sequences_through) {
    const struct {
        const char *text, *record, *config;
    } cases[] = {
        {"\\u0041", "A", "\\u0041"},
        {"\\u20ac!", "\xAC!", "\\u20ac!"},
        {"\\u41", "A", "\\u41"},
        {"\\uzz", "\\uzz", "\\uzz"},
        {"\\u-041", "\\u-041", "\\u-041"},
        {"\\u", "\\u", "\\u"},
        {"\\q\\", "\\q\\", "\\q\\"},
        {"\\\"", "\"", "\\\""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(string_unescape(c.text), c.record);
        EXPECT_EQ(config_unescape(c.text), c.config);
    }
}

TEST(percent_encode, leaves_only_letters_and_digits) {
    EXPECT_EQ(percent_encode("aZ09"), "aZ09");
    // The letter é is two bytes in UTF-8, C3 and A9, and each is encoded by itself.
    EXPECT_EQ(percent_encode("a-b\t/é~"), "a%2db%09%2f%c3%a9%7e");
}

} // namespace
} // namespace base
