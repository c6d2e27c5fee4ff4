/*
 * Describes the machine and its system from uname, sysinfo, /etc and /proc, and sets the process's
 * locale. Where a source fails, the caller gets a plain fallback, such as the system's name, false
 * or 0, rather than an error. The search for the distribution may start another program, so its
 * result is kept for the life of the process.
 */
#include "base/system/platform.h"

#include <langinfo.h>
#include <strings.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>

#include <array>
#include <cerrno>
#include <clocale>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <string>
#include <utility>

#include "base/errors/log.h"

namespace base {

namespace {

// Answers for the locale in force, so it has to be asked again after each setlocale.
bool is_locale_utf8() {
    return strcasecmp(nl_langinfo(CODESET), "utf-8") == 0;
}

void complain(const char* text) {
    std::fputs(text, stderr);
}

string_t find_distribution() {
    std::array<char, 511> line = {};
    // The "e" closes the pipe on exec, so that programs started meanwhile by other threads don't
    // inherit it.
    if (FILE* const tool = popen("lsb_release -d 2>/dev/null", "re")) {
        std::fgets(line.data(), line.size(), tool);
        pclose(tool);
    }
    // Without output the array is still all zeros, so the text is empty, no colon is found and the
    // file is tried.
    const char_view_t text(line.data());
    const size_t colon = text.rfind(':');
    if (colon != text.npos)
        return view_trim(text.substr(colon + 1));

    constexpr char_view_t key = "PRETTY_NAME="; // a tool that few have installed, and a file that all have
    std::ifstream file("/etc/os-release");
    for (std::string entry; std::getline(file, entry);) {
        if (entry.starts_with(key))
            return view_trim(char_view_t(entry).substr(key.size()), "\"'");
    }
    return {};
}

} // namespace

void locale_ensure_utf8() {
    // A program starts in the "C" locale; the empty name takes the one from the environment.
    std::setlocale(LC_ALL, "");
    if (is_locale_utf8())
        return;
    complain("No UTF-8. Trying to change locale.\n");
    // A setlocale that fails leaves the locale as it was, so the second name can be tried and the
    // outcome is checked at the end.
    if (!std::setlocale(LC_ALL, "C.UTF-8")) {
        complain("C.UTF-8: not available.\n");
        if (!std::setlocale(LC_ALL, "en_US.UTF-8"))
            complain("en_US.UTF-8: not available.\n");
    }
    complain(is_locale_utf8() ? "Locale sucessfully changed.\n" : "Couldn't set the locale to UTF-8.\n");
}

string_t os_name(uint32_t platform) {
    constexpr const char* names[] = {
        "Unknown", "Windows", "Linux", "FreeBSD", "macOS", "iOS", "Android", "tvOS"};
    // Codes from 8 up share the first name, "Unknown".
    return names[platform < std::size(names) ? platform : 0];
}

string_t own_os_name() {
    return os_name(current_platform());
}

bool is_64bit_machine() {
    utsname kernel;
    if (uname(&kernel) != 0)
        return false;
    const char_view_t machine(kernel.machine);
    return machine == "amd64" || machine == "x86_64" || machine == "arm64";
}

string_t os_description(uint32_t parts) {
    utsname kernel;
    if (uname(&kernel) != 0) {
        log_write_l4("platform", "the kernel doesn't describe itself (%i)", errno);
        return own_os_name();
    }
    string_t distribution;
    // Who doesn't ask for the distribution doesn't wait for the tool.
    if (parts & os_distribution) {
        static const string_t found = find_distribution();
        distribution = found.is_empty() ? string_t(kernel.sysname) : found;
    }
    // The order here is the order of the lines, whatever the values of the bits: 5 gives the
    // distribution, then the kernel's version.
    const std::pair<uint32_t, char_view_t> lines[] = {
        {os_kernel_release, kernel.release},
        {os_distribution, distribution},
        {os_kernel_version, kernel.version},
        {os_machine, kernel.machine},
        {os_kernel_name, kernel.sysname},
    };
    string_t description;
    for (const auto& [part, text] : lines) {
        if (parts & part)
            description.append_separated(text, "\n");
    }
    return description;
}

string_t distribution_description() {
    return os_description(os_distribution);
}

bool cpu_has_avx2() {
#ifdef __x86_64__
    return __builtin_cpu_supports("avx2");
#else
    return false;
#endif
}

uint64_t system_total_ram() {
    struct sysinfo facts;
    return sysinfo(&facts) == 0 ? facts.totalram : 0;
}

bool system_has_hypervisor() {
    std::ifstream file("/proc/cpuinfo");
    const std::string text(std::istreambuf_iterator<char>(file), {});
    // The line break before "flags" ties it to the start of a line. An unreadable file gives an
    // empty text and so false.
    return string_t(text).wildcard_match("*\nflags*:*hypervisor*\n*");
}

} // namespace base
