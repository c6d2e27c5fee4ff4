#include "base/text/text_tools.h"

#include <gtest/gtest.h>

#include "base/text/escape.h"
#include "base/text/parse.h"
#include "base/text/tokenizer.h"
#include "base/text/views.h"

namespace base {
namespace {

TEST(escape, keeps_a_text_on_one_line_and_gives_it_back) {
    const string_t text = "a\tb\r\nc \"d\" \\n \x01 é";
    EXPECT_EQ(string_escape(text), "a\\tb\\r\\nc \\\"d\\\" \\\\n \x01 é");
    EXPECT_EQ(config_escape(text), "a\\tb\\r\\nc \"d\" \\\\n \x01 é");
    EXPECT_EQ(string_unescape(string_escape(text)), text);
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

string_array_t fields(const char* text, const char* delimiters, bool skip_empty) {
    string_array_t found;
    for (tokenizer_t it(text, delimiters, skip_empty); it.has_token(); it.next())
        found.push(it.token());
    return found;
}

TEST(tokenizer, gives_every_field) {
    EXPECT_EQ(fields("a,,b,", ",", false), (string_array_t{"a", "", "b", ""}));
    EXPECT_EQ(fields("a,,b,", ",", true), (string_array_t{"a", "b"}));
    EXPECT_EQ(fields("a, b;c", ", ;", true), (string_array_t{"a", "b", "c"}));
    EXPECT_EQ(fields("", ",", false), (string_array_t{""}));
    EXPECT_EQ(fields("", ",", true), string_array_t());

    tokenizer_t it("a,,b", ",", true);
    EXPECT_TRUE(it.advance());
    EXPECT_EQ(it.token(), "");
    EXPECT_TRUE(it.next());
    EXPECT_FALSE(it.next());
    EXPECT_FALSE(it.next());
    EXPECT_EQ(it.token(), "");
}

TEST(string_list, joins_and_splits) {
    EXPECT_EQ(string_join(string_list_t{"a", "b", "c"}, "; "), "a; b; c");
    EXPECT_EQ(string_join(string_list_t{"", ""}, ""), "");
    string_array_t pieces;
    string_split("a;;b;", pieces, ';', false);
    string_split("a;;b;", pieces, ';', true);
    EXPECT_EQ(pieces, (string_array_t{"a", "b", "a", "", "b", ""}));
}

TEST(text_tools, reshape_names_and_quotes) {
    EXPECT_EQ(string_snake_to_camel("foo_bar"), "FooBar");
    EXPECT_EQ(string_snake_to_camel("_a__b_"), "AB");
    EXPECT_EQ(string_strip_enclosing("\"x\"", '"'), "x");
    EXPECT_EQ(string_strip_enclosing("\"", '"'), "\"");
    EXPECT_EQ(string_strip_enclosing("x\"", '"'), "x\"");
    EXPECT_EQ(view_trim(" \t a b\n"), "a b");
    EXPECT_EQ(view_trim(" \n"), "");
    EXPECT_EQ(view_middle(char_view_t("hello"), 1, 1), "ell");
    EXPECT_EQ(view_middle(char_view_t("hello"), 3, 3), "");
}

TEST(path_normalize, never_climbs_out) {
    const struct {
        char_view_t path, normalized;
    } cases[] = {
        {"\"C:\\dir\\..\\file.txt\"", "C:/dir/file.txt"},
        {"/a/./b/", "a/b"},
        {"..\\..\\etc", "etc"},
        {"a/ .. /b", "a/b"},
        {{"..\0/a", 5}, ""}, // the system reads a path up to its first NUL
        {"C:", "C:/"},
        {"", ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(path_normalize(c.path), c.normalized);
}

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
        uint32_t value = 7;
        EXPECT_EQ(string_parse_uint32(c.text, value), c.valid) << c.text;
        EXPECT_EQ(value, c.valid ? c.value : 7) << c.text;
    }
    uint16_t small;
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
        bool value = false;
        EXPECT_EQ(string_parse_bool(c.text, value), c.valid) << c.text;
        EXPECT_EQ(value, c.value) << c.text;
    }
}

} // namespace
} // namespace base
