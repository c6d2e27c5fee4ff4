#pragma once

#include <cstdint>

namespace base {

inline constexpr uint32_t version_major = 6;
inline constexpr uint32_t version_minor = 2;
inline constexpr uint32_t version_patch = 1;
inline constexpr char version_text[] = "6.2.1";
inline constexpr char release_label[] = "linux_release_6.2.1";

} // namespace base
