#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>

#include "base/threads/test_support.h"

namespace base {

// For tests only: whether this process comes to rest, which means that for so long no thread of it wakes up.
// Those that are named after the program don't count: they are the test's own, and a sanitizer's.
inline bool comes_to_rest(uint32_t ms) {
    const auto count_sleeps = [] {
        const auto name_of = [](const std::filesystem::path& task) {
            std::string name;
            std::getline(std::ifstream(task / "comm"), name);
            return name;
        };
        const std::string own_name = name_of("/proc/self");
        uint64_t count = 0;
        for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
            std::ifstream status(task.path() / "status");
            for (std::string line; name_of(task.path()) != own_name && std::getline(status, line);) {
                if (line.starts_with("voluntary_ctxt_switches:"))
                    count += std::stoull(line.substr(line.find(':') + 1));
            }
        }
        return count;
    };
    return eventually([&] {
        const uint64_t before = count_sleeps();
        std::this_thread::sleep_for(std::chrono::milliseconds(ms));
        return count_sleeps() == before;
    });
}

} // namespace base
