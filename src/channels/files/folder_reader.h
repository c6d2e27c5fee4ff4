#pragma once

#include "channels/files/file_system.h"
#include "channels/files/folders.h"

namespace app {

// Files whose names a pattern tells, "*.txt;*.log", and all folders. None: all files.
class name_filter_t {
public:
    explicit name_filter_t(const string_t& pattern);
    bool takes(const peer::file_info_t& info) const;

private:
    string_array_t patterns_;
};

// Reads a folder, and tells what changes in it until the result is dropped, or `tell` returns false. That is
// called on a thread that may wait. Null where there is none.
[[nodiscard]] file_call_t read_folder(const folder_t& folder, const string_t& pattern,
                                      callable_t<bool(const folder_news_t&)> tell);

} // namespace app
