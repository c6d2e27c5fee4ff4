#pragma once

#include <compare>
#include <cstdint>

#include "base/text/string.h"

namespace base {

inline constexpr uint32_t version_major = 6;
inline constexpr uint32_t version_minor = 2;
inline constexpr uint32_t version_patch = 1;
inline constexpr char version_text[] = "6.2.1";
inline constexpr char release_label[] = "linux_release_6.2.1";

// The version of this program or of another installation. The texts are borrowed.
struct version_t {
    uint32_t major = 0;
    uint32_t minor = 0;
    uint32_t patch = 0;
    uint64_t stamp = 0;             // when it was built: yyyymmddhhmmss; 0 where that isn't known
    const char* revision = nullptr; // of the source, 40 hexadecimal digits
    const char* label = nullptr;
    const char* suffix = ""; // stands behind the numbers in the text form
    uint64_t build = 0;      // counts releases: the later has the higher number. 0 is none

    static version_t from_packed(uint64_t value); // 16 bits for each number
    bool is_set() const { return major || minor || patch; }
    string_t to_string() const; // "6.2.1"

    // Two builds with stamps are told apart by them, whatever their numbers say.
    friend bool operator==(const version_t& a, const version_t& b);
    bool is_newer_than(const version_t& other) const;

    // The order of the numbers alone; std::is_eq(a <=> b) says that they are the same.
    friend std::strong_ordering operator<=>(const version_t& a, const version_t& b);
};

// Start-up sets it, before other threads run; what comes later changes nothing.
void program_version_set(const version_t& version);
const version_t& program_version();

} // namespace base
