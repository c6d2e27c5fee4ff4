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

// The version of this program or of another installation. The text is borrowed.
struct version_t {
    uint32_t major = 0;
    uint32_t minor = 0;
    uint32_t patch = 0;
    const char* revision = nullptr; // of the source, 40 hexadecimal digits
    uint64_t build = 0;             // counts releases: the later has the higher number. 0 is none

    static version_t from_packed(uint64_t value); // 16 bits for each number
    bool is_set() const { return major || minor || patch; }
    string_t to_string() const; // "6.2.1"

    friend std::strong_ordering operator<=>(const version_t& a, const version_t& b); // by the numbers alone
};

// Start-up sets it, before other threads run; what comes later changes nothing.
void program_version_set(const version_t& version);
const version_t& program_version();

} // namespace base
