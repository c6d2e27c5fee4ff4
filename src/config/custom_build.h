#pragma once

#include <cstdint>
#include <optional>

#include "base/text/string.h"

namespace base {

// What a customised build of the program brings with it, as blobs under names:
//
//   custom_prefix      makes the program's name "kelvane_PREFIX"
//   custom_defaults    settings, as a configuration file holds them
//   custom_overrides   the same, but nobody can change them
//   custom_icon, custom_logo
//
// tools/custom_build makes their container, resources/custom_build.bin; that of the standard build is empty.

// Start-up hands over embedded_resource("custom_build.bin"), before other threads run. What a damaged
// container holds in front of the damage counts.
void builtin_blobs_set(char_view_t container);
bool builtin_blobs_present();
std::optional<char_view_t> find_builtin_blob(char_view_t name); // of several, the last one

string_t custom_client_id(); // stands among the overrides

// Turns what a container holds into its stored form, and back. That hides it from a casual look, not from
// anybody who wants to know: no secret belongs here.
string_t custom_build_scramble(char_view_t text);
inline constexpr uint32_t custom_build_size = 131067 * 4; // of every container

} // namespace base
