#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace base {

// The modes whose files lie elsewhere, by their numbers on the command line. All others are programs that a
// user runs for themselves.
enum class process_mode_t : uint32_t { service = 2, backend = 3 };

// Folders that the command line names in place of the usual ones: so several installations fit on a computer.
struct given_folders_t {
    string_t user = {};   // for ~/.kelvane
    string_t system = {}; // for /etc/kelvane
};

// Finds the directories of base/files/directories.h and makes those that are the program's own. The first
// service of a system-wide installation also takes over the settings that a user had until then. False, and
// logged, where this process can't have its settings.
bool app_paths_init(process_mode_t mode, bool is_system_wide, const given_folders_t& given = {});

string_t own_dir(const string_t& home); // HOME/.kelvane

// Before everything that logs: finds where the trace file can be written.
void trace_dir_init(process_mode_t mode, const given_folders_t& given = {});

} // namespace base
