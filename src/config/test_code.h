#pragma once

#include <filesystem>

#include "base/files/test_support.h"

namespace base {

// All code of the program, to look for what it uses.
inline std::string program_code() {
    std::string code;
    for (const auto& file : std::filesystem::recursive_directory_iterator(SOURCES)) {
        const std::string path = file.path(), name = file.path().filename();
        const bool is_test = name.ends_with("_test.cpp") || name.starts_with("test_");
        if (file.is_regular_file() && !is_test && (name.ends_with(".cpp") || name.ends_with(".h")))
            code += read_file(path);
    }
    return code;
}

} // namespace base
