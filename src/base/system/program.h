#pragma once

namespace base {

// The first part of every configuration key, and the name of the program's own files. A custom build sets
// its prefix once at start-up, before anything asks; the text is borrowed for the life of the process.
const char* product_config_prefix(); // "kl" in a standard build
const char* program_name();          // "kelvane", or "kelvane_PREFIX" (31 characters at the most)
void set_custom_prefix(const char* prefix);

} // namespace base
