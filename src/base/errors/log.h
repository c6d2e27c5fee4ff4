#pragma once

#include <atomic>
#include <cstdint>
#include <span>

#include "base/text/format.h"
#include "base/text/string.h"

namespace base {

// The trace log: one text file of at most 1 MiB that the processes of one user write together. Nobody else
// can open it: who can read a file can lock it, too.
//
//   log_source_t log_{"resolver"};
//   log_write_l5(log_, "no answer from %S in %u ms", server, elapsed);
//
//   level  1 "explode"  a mistake in this program; the process ends when the record is written
//          2 "auth"     3 "crash"     4 "error"     5 "warning"
//          6 "info"     the default threshold       7 "debug"
//          9 "verbose"  only for sources with set_verbose(true), whatever the threshold

// Names an object in its records, and can switch them off. A copy starts enabled and not verbose.
class log_source_t {
public:
    log_source_t(string_t name) : name_(std::move(name)) {}
    log_source_t(const char* name) : name_(name) {}
    log_source_t(const log_source_t& other) : name_(other.name_) {}
    log_source_t& operator=(const log_source_t& other);

    const string_t& name() const { return name_; }
    bool is_enabled() const { return enabled_.load(std::memory_order_relaxed); }
    void set_enabled(bool on) { enabled_.store(on, std::memory_order_relaxed); }
    bool is_verbose() const { return verbose_.load(std::memory_order_relaxed); }
    void set_verbose(bool on) { verbose_.store(on, std::memory_order_relaxed); }

private:
    string_t name_;
    std::atomic<bool> enabled_ = true;
    std::atomic<bool> verbose_ = false;
};

// Start-up settings of the process. The path comes before the first record.
void log_set_file_path(const string_t& path);
string_t log_file_path();
void log_set_threshold(uint32_t level);
void log_set_switch(bool on);
void log_set_role(const char* role); // 15 characters at the most
string_t log_role();

// The number of the fiber that runs on this thread, 0 for none.
void log_context_id_set(int32_t id);
int32_t log_context_id_get();

const char* log_level_name(uint32_t level);
bool log_is_wanted(const log_source_t& source, uint32_t level);
void log_write_record(const log_source_t& source, uint32_t level, char_view_t message);
void log_separator(const log_source_t& source);
void log_hex_dump(const log_source_t& source, std::span<const uint8_t> data,
                  const char* label); // 128 bytes at most

template <class... Args>
void log_write_level(const log_source_t& source, uint32_t level,
                     format_text_t<std::type_identity_t<Args>...> format, const Args&... args) {
    if (log_is_wanted(source, level))
        log_write_record(source, level, string_format<Args...>(format, args...));
}

#define KELVANE_LOG_LEVEL(function, level)                                                                   \
    template <class... Args>                                                                                 \
    void function(const log_source_t& source,                                                                \
                  format_text_t<std::type_identity_t<Args>...>                                               \
                      format,                                                                                \
                  const Args&... args) {                                                                     \
        log_write_level<Args...>(source, level, format, args...);                                            \
    }
KELVANE_LOG_LEVEL(log_write_l1, 1)
KELVANE_LOG_LEVEL(log_write_l2, 2)
KELVANE_LOG_LEVEL(log_write_l3, 3)
KELVANE_LOG_LEVEL(log_write_l4, 4)
KELVANE_LOG_LEVEL(log_write_l5, 5)
KELVANE_LOG_LEVEL(log_write_l6, 6)
KELVANE_LOG_LEVEL(log_write_l7, 7)
KELVANE_LOG_LEVEL(log_write_l9, 9)
#undef KELVANE_LOG_LEVEL

} // namespace base
