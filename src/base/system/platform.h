#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace base {

// Takes the environment's locale, or one with UTF-8 where that has none: without it no text can be converted.
// The first thing that main does; says on standard error what it had to change.
void locale_ensure_utf8();

constexpr uint32_t platform_linux = 2;
constexpr uint32_t current_platform() {
    return platform_linux;
}

string_t os_name(uint32_t platform); // by the code that peers send: "Linux" for 2
string_t own_os_name();
bool is_64bit_machine();

enum os_description_part_t : uint32_t {
    os_distribution = 1,
    os_kernel_release = 2,
    os_kernel_version = 4,
    os_machine = 8,
    os_kernel_name = 16,
};
// A line for each part that is asked for: release, distribution, version, machine, name.
string_t os_description(uint32_t parts);
string_t distribution_description(); // the kernel's name where nothing describes the distribution

// For the choice of faster code: whether the processor has it and the system keeps its registers.
bool cpu_has_avx2();

uint64_t system_total_ram(); // in the kernel's unit, which is one byte on 64-bit machines; 0 when unknown
bool system_has_hypervisor();

} // namespace base
