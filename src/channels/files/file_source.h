#pragma once

#include <atomic>
#include <vector>

#include "channels/files/file_line.h"
#include "channels/files/folders.h"

namespace app {

// Lets the other computer have files: what it has asked for by name in one folder, and all that is in it.
//
//   walk  ->  a list, in which each file has a number  ->  read, read ...  ->  cancel
//
// It belongs to the session's strand, and waits for nothing.
class file_source_t {
public:
    void set_line(file_line_ptr_t line); // none: all that was under way is over

    void walk(const folder_t& folder, const array_t<string_t>& names, uint32_t request);
    void read(const peer::file_request_t& request);
    bool cancel(uint32_t request); // what it has walked can't be read any more; false where there is none

private:
    class walked_t;

    const log_source_t log_{"file source"};
    string_t told_; // the last folder, in the log
    file_line_ptr_t line_;
    std::vector<std::shared_ptr<walked_t>> walks_; // the least recently used first
    uint32_t next_range_ = 1;                      // of numbers for files
};

} // namespace app
