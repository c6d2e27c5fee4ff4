#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/string.h"

namespace base {

// The first part of every configuration key, and the name of the program's own files. A custom build sets
// its prefix once at start-up, before anything asks; the text is borrowed for the life of the process.
const char* product_config_prefix(); // "kl" in a standard build
const char* program_name();          // "kelvane", or "kelvane_PREFIX" (31 characters at the most)
bool has_custom_prefix();
void set_custom_prefix(const char* prefix);

constexpr uint32_t platform_linux = 2;
constexpr uint32_t current_platform() {
    return platform_linux;
}

// The language that LANG asks for: "en" without one, "zh" or "zh-cl", "pt" or "pt-br", else what stands in
// front of the last "_". Whether it has a translation is the translation table's question.
string_t ui_language_from_env();

// For a process through which much data passes. Otherwise, with every few packets, memory goes back to the
// system and is asked for again, which costs more than sending them.
void keep_freed_memory();

void sleep_ms(uint32_t ms);

// Overwrites secrets; the optimiser may not drop it. Returns the end of the wiped bytes.
void* memory_wipe(void* data, size_t size);

} // namespace base
