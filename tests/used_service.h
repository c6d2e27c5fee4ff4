#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "net/test_network.h"

// For tests only.
namespace app {

// A service of anna's own, and a window of test_program.cpp that uses it: without any it ends after ten
// seconds, on a busy machine before somebody calls.
struct used_service_t {
    used_service_t(const vorlix::test_machine_t& machine, const char* program,
                   std::vector<std::string> environment) {
        const std::string folder = machine.file("/run/user/1001/kelvane"), port = machine.file("/tmp/port");
        std::filesystem::remove_all(folder); // that of a killed one
        std::filesystem::remove(port);
        const auto has_socket = [&] {
            std::error_code not_yet;
            return std::ranges::any_of(
                std::filesystem::directory_iterator(folder, not_yet),
                [&](const std::filesystem::directory_entry& file) { return file.is_socket(not_yet); });
        };
        service.emplace(machine.start({.arguments = {program, "--local-service"},
                                       .environment = std::move(environment),
                                       .user_id = machine.anna}));
        EXPECT_TRUE(base::eventually(has_socket));
        window.emplace(machine.start({.arguments = {"sh", "-c", "sleep 1000 | " TEST_PROGRAM " >/tmp/port"},
                                      .user_id = machine.anna}));
        EXPECT_TRUE(base::eventually([&] { return base::read_file(port).ends_with(" 7070\n"); }));
    }

    std::optional<base::child_process_t> service;
    std::optional<base::child_process_t> window;
};

} // namespace app
