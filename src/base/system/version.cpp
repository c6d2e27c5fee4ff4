/*
 * Keeps the running program's version in one process-wide variable, which the first non-zero
 * version fills, and unpacks, prints and orders versions by their three numbers.
 */
#include "base/system/version.h"

#include <tuple>

#include "base/text/format.h"

namespace base {

namespace {

version_t running_version;

} // namespace

version_t version_t::from_packed(uint64_t value) {
    version_t version;
    // Bits 48 to 63 are ignored: 0x600020001 gives 6, 2 and 1.
    version.major = value >> 32 & 0xffff;
    version.minor = value >> 16 & 0xffff;
    version.patch = value & 0xffff;
    return version;
}

string_t version_t::to_string() const {
    return string_format("%u.%u.%u", major, minor, patch);
}

std::strong_ordering operator<=>(const version_t& a, const version_t& b) {
    return std::tie(a.major, a.minor, a.patch) <=> std::tie(b.major, b.minor, b.patch);
}

void program_version_set(const version_t& version) {
    // 0.0.0 counts as unset, so storing it leaves the place open for a later call.
    if (!running_version.is_set())
        running_version = version;
}

const version_t& program_version() {
    return running_version;
}

} // namespace base
