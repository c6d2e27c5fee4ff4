#pragma once

#include <atomic>
#include <memory>

#include "base/names.h"
#include "config/setting.h"

namespace app {

// Where the user finds later what was said: a file for each other computer, which only he can read.
//
//   ------ 2024-02-29, 14:05 ------
//   Alice: Which of the two windows do you mean?
//   Me: The left one.
//       It has a red button.
//
// A disk may be slow, or hang: a thread of its own writes, and goes on when the log is gone. Any thread may
// use it.
class chat_log_t {
public:
    explicit chat_log_t(config_store_t& settings);

    bool is_kept() const; // the user wants one
    // `computer` is that by local::storage_name().
    void add(const string_t& computer, const string_t& author, const string_t& text);
    // Calls when all that was added is there, on that thread. The file may be new, and empty.
    void open(const string_t& computer, callable_t<void(const string_t& path)> opener);

private:
    class writer_t;
    string_t folder() const; // "" is the usual one

    std::atomic<bool> has_begun_ = false; // each conversation has a line with its date
    setting_t<uint32_t> place_;
    setting_t<string_t> folder_;
    const std::shared_ptr<writer_t> writer_;
};

} // namespace app
