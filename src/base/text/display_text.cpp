/*
 * Turns raw values into short texts for people to read. One function rebuilds a line of foreign
 * text code point by code point, with the range tables deciding what is dropped, replaced or kept.
 * The others format durations, local time, large numbers and 16-byte identifiers, and share no
 * state with it.
 */
#include "base/text/display_text.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "base/text/format.h"
#include "base/text/utf8.h"

namespace base {

namespace {

using letters_t = std::pair<char32_t, char32_t>; // the first and the last one

// With them, two texts that look the same are different.
constexpr letters_t invisible[] = {{0xAD, 0xAD}, // the soft hyphen
                                   {0x34F, 0x34F},
                                   {0x61C, 0x61C},
                                   {0x115F, 0x1160}, // fillers between Korean letters
                                   {0x17B4, 0x17B5},
                                   {0x180B, 0x180F},
                                   {0x200B, 0x200F},
                                   {0x2060, 0x2065},
                                   {0x206A, 0x206F},
                                   {0x3164, 0x3164},
                                   {0xFE00, 0xFE0F}, // variants of the letter before
                                   {0xFEFF, 0xFEFF},
                                   {0xFFA0, 0xFFA0},
                                   {0xFFF0, 0xFFFB},
                                   {0x1D173, 0x1D17A},
                                   {0xE0000, 0xE0FFF}};
// These are replaced visibly, not dropped. The invisible ranges are tested first, so a code point
// listed in both tables would vanish without a trace; 0x2066 to 0x2069 are therefore left out
// there.
constexpr letters_t harmful[] = {{0, 0x1F}, {0x7F, 0x9F}, {0x2028, 0x202E}, {0x2066, 0x2069}};
// Any number of them stands above or below one letter, and covers other lines.
constexpr letters_t accents[] = {{0x300, 0x36F},
                                 {0x483, 0x489},
                                 {0x591, 0x5BD},
                                 {0x610, 0x61A},
                                 {0x64B, 0x65F},
                                 {0xE34, 0xE3A},
                                 {0xE47, 0xE4E},
                                 {0x1AB0, 0x1AFF},
                                 {0x1DC0, 0x1DFF},
                                 {0x20D0, 0x20FF},
                                 {0xFE20, 0xFE2F}};
constexpr int most_accents = 3; // of one letter, in any language

bool is_one_of(std::span<const letters_t> ranges, char32_t c) {
    return std::ranges::any_of(ranges,
                               [c](const auto& range) { return c >= range.first && c <= range.second; });
}

} // namespace

string_t harmless_line(char_view_t text, size_t most_letters) {
    std::string line;
    size_t letters = 0;
    int accents_here = 0;
    // The loop has no step of its own: decoding moves the position on.
    for (size_t at = 0; at < text.size();) {
        const char32_t c = utf8_decode(text, at);
        // Skipped before the accent count changes, so an invisible character between accents can't
        // start a new count.
        if (is_one_of(invisible, c))
            continue;
        // Anything but an accent starts again at 0. Of five accents behind one letter, the first
        // three stay and two are dropped.
        accents_here = is_one_of(accents, c) ? accents_here + 1 : 0;
        if (accents_here > most_accents)
            continue;
        // Accents that are kept use up the limit, too. The ellipsis appears only if something more
        // would be shown: with a limit of 3, "abc" stays whole and "abcd" becomes "abc…".
        if (letters++ == most_letters)
            return line + "\u2026";
        utf8_append(line, is_one_of(harmful, c) ? replacement_character : c);
    }
    return utf8_plain(line).empty() ? string_t() : string_t(line);
}

string_t format_duration(uint64_t ms) {
    // Part seconds are cut off, and hours run on past 24: 90,061,999 ms are 25 hours, 1 minute and
    // 1 second.
    const uint64_t seconds = ms / 1000;
    return string_format("%02u:%02u:%02u", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

string_t local_time_stamp() {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    tzset(); // the time zone may have changed since the start
    // Unlike localtime(), this form needn't read the time zone again, so tzset() has to come
    // first.
    localtime_r(&now, &local);
    return string_format("%04i-%02i-%02i, %02i:%02i",
                         local.tm_year + 1900,
                         local.tm_mon + 1,
                         local.tm_mday,
                         local.tm_hour,
                         local.tm_min);
}

string_t format_thousands(uint32_t number) {
    if (number < 1'000'000)
        return string_format("%u", number);
    string_t groups;
    // Cuts three digits off the end each time and puts them in front: 12345678 gives " 678", then
    // " 345 678", and the 12 left over leads. The padding keeps zeros, as in "1 000 005".
    for (; number >= 1000; number /= 1000)
        groups = string_format(" %03u", number % 1000) + groups;
    return string_format("%u", number) + groups;
}

string_t uuid_to_string(std::span<const uint8_t, 16> bytes) {
    string_t text;
    for (size_t i = 0; i < bytes.size(); ++i) {
        // Hyphens before these bytes make groups of 8, 4, 4, 4 and 12 digits, with the bytes in
        // the order given.
        const bool starts_group = i == 4 || i == 6 || i == 8 || i == 10;
        text += string_format("%s%02x", starts_group ? "-" : "", bytes[i]);
    }
    return text;
}

} // namespace base
