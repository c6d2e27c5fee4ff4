#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <string>

#include "base/bytes/blob.h"
#include "base/bytes/xxh32.h"
#include "base/errors/io_result.h"
#include "base/names.h"
#include "base/threads/waitable.h"

namespace app {

// A file that another computer gets, as it was at one moment: half of it old and half of it new would be a
// file that never was. What others append from open() on, as to a log, isn't part of it. It waits for disks.
class leaving_file_t {
public:
    io_result_t open(const fd_handle_t& folder, const std::string& name); // what a link leads to
    bool is_open() const { return file_.is_valid(); }
    uint64_t size() const { return static_cast<uint64_t>(status_.st_size); }

    // The next bytes; fewer at the end. io_file_busy when somebody has changed what was there at open().
    io_result_t read(uint32_t length, blob_t& bytes);

private:
    void wait_for_tick();
    bool is_still_there() const;

    fd_handle_t file_;
    struct stat status_ = {};
    uint64_t position_ = 0;
    xxh32_t digest_{0}; // of all up to there
};

} // namespace app
