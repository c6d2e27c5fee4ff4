/*
 * Compares what harmless_line and the formatters of durations, numbers, times and UUIDs return
 * with fixed texts. Characters that can't be seen are written as escapes. Only the clock test
 * depends on the moment it runs; it also sets TZ for the whole process and unsets it at its end.
 */
#include "base/text/display_text.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>
#include <ctime>
#include <numeric>
#include <utility>

namespace base {
namespace {

TEST(display_text, makes_a_strangers_text_harmless) {
    // Three marks on a letter stay. The case below adds more behind an invisible character, which
    // doesn't start the count afresh.
    const std::string accents = "e\u0301\u0301\u0301";
    const std::pair<std::string, std::string> cases[] = {
        {"Zoë Müller", "Zoë Müller"},
        {"Александра Константинова", "Александра Константинова"},
        {"山田 太郎 \U0001F600", "山田 太郎 \U0001F600"},
        {"Me\u200b\ufeff\u00ad\u2060\U000E0041", "Me"},
        {"bill-\u202efdp.exe", "bill-\ufffdfdp.exe"},
        {std::string("a\nb\u2028c\x1b[1m\0d", 13), "a\ufffdb\ufffdc\ufffd[1m\ufffdd"},
        {"b\xfc"
         "ch",
         "b\ufffd"
         "ch"},
        {accents + "\u200b\u0301\u0301\u0316x", accents + "x"},
        {std::string(65536, 'x'), std::string(100, 'x') + "\u2026"},
        {std::string(100, 'x') + "\u200b", std::string(100, 'x')},
        {" \u2003\u2800\u3164", ""},
    };
    for (const auto& [text, line] : cases)
        EXPECT_EQ(harmless_line(text), line.c_str());
    // The limit counts letters, not bytes: these four take eight bytes.
    EXPECT_EQ(harmless_line("жест", 3), "жес\u2026");
}

TEST(display_text, shows_durations_beyond_a_day) {
    // 90,061 s are 25 h, 1 min and 1 s. The 999 ms below are cut off, not rounded up.
    EXPECT_EQ(format_duration(90'061'000), "25:01:01");
    EXPECT_EQ(format_duration(999), "00:00:00");
}

TEST(display_text, groups_digits_from_a_million_on) {
    const std::pair<uint32_t, const char*> cases[] = {
        {0, "0"},
        {999'999, "999999"},
        {1'000'000, "1 000 000"},
        {1'000'123'456, "1 000 123 456"},
        {4'294'967'295, "4 294 967 295"},
    };
    for (const auto& [number, text] : cases)
        EXPECT_EQ(format_thousands(number), text);
}

TEST(display_text, shows_the_local_time) {
    // POSIX counts this offset westward, hence the minus.
    setenv("TZ", "XXX-3:30", 1); // three and a half hours east
    const auto now = [] {
        const std::time_t east = std::time(nullptr) + 12600;
        std::array<char, 32> text;
        std::strftime(text.data(), text.size(), "%Y-%m-%d, %H:%M", std::gmtime(&east));
        return string_t(text.data());
    };
    // The minute may change between the calls, so the stamp is taken between two readings and must
    // equal one of them.
    const string_t before = now(), text = local_time_stamp(), after = now();
    EXPECT_TRUE(text == before || text == after) << text.c_str();
    unsetenv("TZ");
    tzset();
}

TEST(display_text, shows_a_uuid_in_its_stored_order) {
    std::array<uint8_t, 16> bytes;
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    EXPECT_EQ(uuid_to_string(bytes), "00010203-0405-0607-0809-0a0b0c0d0e0f");
}

} // namespace
} // namespace base
