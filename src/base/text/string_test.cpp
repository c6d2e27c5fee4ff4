#include "base/text/string.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "base/text/caseless.h"
#include "base/text/utf8.h"

namespace base {
namespace {

// Desktop libraries and the environment answer with a null pointer where they have no text.
TEST(string, takes_a_missing_text_for_an_empty_one) {
    const char* const missing = std::getenv("NO_SUCH_VARIABLE");
    string_t text = missing;
    EXPECT_EQ(text, "");
    EXPECT_EQ(text, missing);
    text = "a";
    EXPECT_GT(text, missing);
    text += missing;
    EXPECT_EQ(text + missing, "a");
}

TEST(string, replaces_what_is_no_character_when_it_converts) {
    const wchar_t broken[] = {L'a', static_cast<wchar_t>(0xD800), static_cast<wchar_t>(0x110000), L'b'};
    EXPECT_EQ(string_t(wide_view_t(broken, 4)), "a\uFFFD\uFFFDb");
    // Overlong, cut, surrogate and stray bytes.
    EXPECT_EQ(string_t("\xC0\x80|\xE2\x82|\xED\xA0\x80|\x80").wide(),
              L"\uFFFD\uFFFD|\uFFFD\uFFFD|\uFFFD\uFFFD\uFFFD|\uFFFD");
}

TEST(string, finds_and_slices_within_its_bounds) {
    const string_t text = "abcabc";
    EXPECT_EQ(text.find("bc"), 1u);
    EXPECT_EQ(text.find("bc", 2), 4u);
    EXPECT_EQ(text.find("", 3), 3u);
    EXPECT_EQ(text.find("bc", 6), string_t::not_found);
    EXPECT_EQ(string_t("aaaa").rfind("aa"), 2u);
    EXPECT_EQ(text.rfind(""), 6u);
    EXPECT_EQ(text.rfind("a", 4), string_t::not_found);

    EXPECT_EQ(text.substr(3), "abc");
    EXPECT_EQ(text.substr(1, 100), "bcabc");
    EXPECT_EQ(text.substr(9, 2), "");
}

TEST(string, matches_wildcards) {
    const struct {
        const char *text, *pattern;
        bool matches;
    } cases[] = {
        {"abc", "a*", true},
        {"abc", "*c", true},
        {"abc", "a?c", true},
        {"abc", "abc", true},
        {"abc", "ab", false},
        {"abc", "A*", false},
        {"abc", "?", false},
        {"", "*", true},
        {"", "", true},
        {"", "?", false},
        {"aXbXc", "a*X*c", true},
        {"aab", "*ab", true},
        {"abab", "*aba", false},
        {"mississippi", "*iss*ip*i", true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(string_t(c.text).wildcard_match(c.pattern), c.matches) << c.text << " " << c.pattern;

    // Many stars must not take exponential time.
    EXPECT_FALSE(string_t(10000, 'a').wildcard_match("*a*a*a*a*a*a*a*a*a*a*b"));
}

TEST(string, compares_by_bytes) {
    EXPECT_LT(string_t("z"), string_t("é")); // which are unsigned
    EXPECT_NE(string_t("a"), string_t(char_view_t("a\0b", 3)));
}

TEST(string, replaces_characters_and_changes_case) {
    string_t path = "/a/b";
    path.replace_char_with_text('/', "::");
    EXPECT_EQ(path, "::a::b");
    path.replace_char(':', '.');
    EXPECT_EQ(path, "..a..b");

    std::setlocale(LC_CTYPE, "C.UTF-8");
    string_t city = "Zürich";
    city.to_upper();
    EXPECT_EQ(city, "ZÜRICH");
    city.to_lower();
    EXPECT_EQ(city, "zürich");
}

TEST(string, finds_whatever_the_case_on_a_turkish_system) {
    for (const char* const locale : {"C.UTF-8", "tr_TR.UTF-8"}) {
        if (!std::setlocale(LC_ALL, locale))
            GTEST_SKIP() << "no " << locale << " here";
        EXPECT_EQ(caseless("OFFICE@KL"), "office@kl");
        EXPECT_EQ(caseless("IŞIK"), caseless("ışık"));
        std::setlocale(LC_ALL, "C.UTF-8");
    }
}

TEST(string, joins_with_a_separator_only_behind_something) {
    string_t list;
    list.append_separated("a", ", ");
    list.append_separated("b", ", ");
    list.append_separated("", ", ");
    EXPECT_EQ(list, "a, b, ");
}

TEST(string, leaves_no_secret_behind) {
    string_t secret(40, 's');
    const char* bytes = secret.c_str();
    secret.wipe();
    EXPECT_TRUE(secret.is_empty());
    EXPECT_EQ(bytes, secret.c_str());
    EXPECT_EQ(std::vector<char>(bytes, bytes + 40), std::vector<char>(40, '\0'));
}

TEST(utf8, walks_characters_and_stops_at_a_broken_one) {
    std::vector<uint32_t> seen;
    utf8_iterator_t it("aé€\xE2\x82");
    for (; it.valid(); it.next())
        seen.push_back(it.current());
    EXPECT_EQ(seen, (std::vector<uint32_t>{'a', 0xE9, 0x20AC}));
    EXPECT_EQ(it.position(), 6u);
    EXPECT_EQ(it.current(), 0u);
}

TEST(utf8, cuts_between_characters) {
    EXPECT_EQ(utf8_cut("aé", 3), "aé");
    EXPECT_EQ(utf8_cut("aé", 2), "a");
    EXPECT_EQ(utf8_cut("a😀b", 4), "a");
    EXPECT_EQ(utf8_cut("a😀b", 5), "a😀");
    EXPECT_EQ(utf8_cut("\x80\x80\x80\x80\x80\x80", 5), "\x80\x80\x80\x80\x80"); // no UTF-8: cut as it is
    EXPECT_EQ(utf8_cut("é", 0), "");
}

TEST(string, loses_what_is_around_it) {
    EXPECT_EQ(string_strip_enclosing("\"x\"", '"'), "x");
    EXPECT_EQ(string_strip_enclosing("\"", '"'), "\"");
    EXPECT_EQ(string_strip_enclosing("x\"", '"'), "x\"");
    EXPECT_EQ(view_trim(" \t a b\n"), "a b");
    EXPECT_EQ(view_trim(" \n"), "");
}

} // namespace
} // namespace base
