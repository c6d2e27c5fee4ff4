#pragma once

#include "base/errors/log.h"
#include "base/threads/waitable.h"

namespace base {

// Becomes readable when something in one directory is changed, moved, created or deleted, and stays so until
// drain() has taken the notices. It tells that something happened, not what.
class dir_watch_t : public waitable_t {
public:
    dir_watch_t();

    bool set_path(string_t path); // replaces the directory that was watched before
    void clear();
    const string_t& path() const { return path_; } // "" for none

    // Takes the notices that one read gives, and returns their size: below 1 when there are none.
    int64_t drain();

    int fd() const override { return watch_ < 0 ? -1 : inotify_.fd(); }

private:
    log_source_t log_{"dir_watch"};
    fd_handle_t inotify_;
    int watch_ = -1;
    string_t path_;
};

} // namespace base
