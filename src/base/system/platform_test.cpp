/*
 * Compares the answers with what the shell, uname and /proc/cpuinfo say. Tests that change the
 * environment, the locale or standard error do so in child processes, which leaves the test
 * process as it was. A child reports through its exit code, where 0 means success.
 */
#include "base/system/platform.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <cstdlib>

#include "base/files/test_support.h"
#include "base/text/format.h"

namespace base {
namespace {

TEST(platform, has_a_name_for_every_code) {
    EXPECT_EQ(os_name(0), "Unknown");
    EXPECT_EQ(os_name(4), "macOS");
    EXPECT_EQ(os_name(7), "tvOS");
    EXPECT_EQ(os_name(8), "Unknown");
    EXPECT_EQ(own_os_name(), "Linux");
}

// The distribution is asked for once in each process.
TEST(platform, is_described_by_the_system_and_its_distribution) {
    utsname kernel;
    uname(&kernel);
    const scratch_dir_t folder;
    // The shell reads the file by its own rules, which gives an expected name that doesn't come
    // from the tested parser; tr removes the line break that echo adds.
    std::system(
        (". /etc/os-release; echo \"$PRETTY_NAME\" | tr -d '\\n' >" + std::string((folder / "name").c_str()))
            .c_str());
    const string_t own_name = read_file(folder / "name");
    EXPECT_FALSE(own_name.is_empty());
    const struct {
        const char* script;
        string_t distribution;
    } cases[] = {
        {"printf 'Description:\\tUbuntu 20.04.6 LTS\\n'", "Ubuntu 20.04.6 LTS"},
        {"echo no description", own_name},
        {"exit 1", own_name},
    };
    // A fake lsb_release plays a tool that answers, one that prints no colon and one that fails;
    // the last two must lead to the file.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script);
        const scratch_dir_t directory;
        write_file(directory / "lsb_release", std::string("#!/bin/sh\n") + c.script);
        chmod((directory / "lsb_release").c_str(), 0755);
        // The found distribution is kept in a static variable, so each case needs a fresh process.
        child_process_t process([&] {
            // The fake tool is now the sole program on the path; its script gets by with what the
            // shell has built in.
            setenv("PATH", directory.path().c_str(), 1);
            if (distribution_description() != c.distribution)
                return 1;
            const string_t lines = string_format(
                "%s\n%S\n%s\n%s", kernel.release, c.distribution, kernel.version, kernel.machine);
            // 15 is 1 + 2 + 4 + 8: four parts, without the kernel's name.
            return os_description(15) == lines ? 0 : 2;
        });
        EXPECT_EQ(process.wait(), 0);
    }
}

TEST(platform, ends_up_with_a_locale_for_utf8) {
    const struct {
        const char* locale;
        const char* said;
    } cases[] = {
        {"C", "No UTF-8. Trying to change locale.\nLocale sucessfully changed.\n"},
        {"C.UTF-8", ""},
    };
    for (const auto& c : cases) {
        const scratch_dir_t directory;
        child_process_t process([&] {
            // Standard error goes to a file, which the parent compares after the child has ended.
            dup2(open((directory / "said").c_str(), O_WRONLY | O_CREAT, 0600), STDERR_FILENO);
            setenv("LC_ALL", c.locale, 1);
            locale_ensure_utf8();
            // A character takes one byte at the most in the "C" locale, but several in UTF-8.
            return MB_CUR_MAX > 1 ? 0 : 1;
        });
        EXPECT_EQ(process.wait(), 0) << c.locale;
        EXPECT_EQ(read_file(directory / "said"), c.said);
    }
}

TEST(platform, knows_the_machine) {
    EXPECT_EQ(is_64bit_machine(), sizeof(void*) == 8);
    EXPECT_GT(system_total_ram(), 1u << 20);
    const std::string facts = read_file("/proc/cpuinfo");
    // The space before the name makes sure that a flag begins there.
    EXPECT_EQ(system_has_hypervisor(), facts.find(" hypervisor") != facts.npos);
    EXPECT_EQ(cpu_has_avx2(), facts.find(" avx2") != facts.npos);
}

} // namespace
} // namespace base
