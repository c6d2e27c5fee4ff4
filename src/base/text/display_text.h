#pragma once

#include <cstdint>
#include <span>

#include "base/text/string.h"

namespace base {

// What somebody else has written, such as his name or that of his file, for windows and logs: one line of at
// most so many letters, and "…" where it goes on. What is invisible is left out, and nothing is left of mere
// blanks. A mark, U+FFFD, stands for all that is no text, or would turn the direction of what follows:
// "bill-fdp.exe" would be read as "bill-exe.pdf".
string_t harmless_line(char_view_t text, size_t most_letters = 100);

// Numbers and times as the user interface shows them.

string_t format_duration(uint64_t ms); // "36:00:05": the hours go on beyond a day
string_t local_time_stamp();           // "2024-02-29, 14:05"

string_t format_thousands(uint32_t number); // "999999", but "1 000 000": connect IDs are read out to others

string_t uuid_to_string(std::span<const uint8_t, 16> bytes); // 8-4-4-4-12 lower-case digits

} // namespace base
