#pragma once

#include <cstdint>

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

// Names an object in its records.
class log_source_t {
public:
    log_source_t(string_t name) : name_(std::move(name)) {}
    log_source_t(const char* name) : name_(name) {}

    const string_t& name() const { return name_; }

private:
    string_t name_;
};

// Start-up settings of the process. The path comes before the first record.
void log_set_file_path(const string_t& path);
string_t log_file_path();
void log_set_threshold(uint32_t level);
void log_set_switch(bool on);
void log_set_role(const char* role); // 15 characters at the most

// The number of the fiber that runs on this thread, 0 for none.
void log_context_id_set(int32_t id);

bool log_is_wanted(uint32_t level);
void log_write_record(const log_source_t& source, uint32_t level, char_view_t message);
void log_separator();

template <class... Args>
void log_write_level(const log_source_t& source, uint32_t level,
                     format_text_t<std::type_identity_t<Args>...> format, const Args&... args) {
    if (log_is_wanted(level))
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
KELVANE_LOG_LEVEL(log_write_l4, 4)
KELVANE_LOG_LEVEL(log_write_l5, 5)
KELVANE_LOG_LEVEL(log_write_l6, 6)
KELVANE_LOG_LEVEL(log_write_l7, 7)
#undef KELVANE_LOG_LEVEL

} // namespace base
