#pragma once

#include <span>
#include <vector>

#include "base/containers/string_lists.h"

namespace base {

struct command_result_t {
    string_t output;
    int status = -1; // 0 for a command that has ended well
};

// Runs commands side by side, without a shell, and returns when all have ended. One that takes longer is
// killed: what it has printed until then counts.
std::vector<command_result_t> run_commands(std::span<const string_array_t> commands, uint32_t patience_ms);
inline command_result_t run_command(const string_array_t& command, uint32_t patience_ms) {
    return run_commands({&command, 1}, patience_ms).front();
}

} // namespace base
