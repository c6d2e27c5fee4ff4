/*
 * Turns a result number into a name or a translation key, and an errno value into a result. Both
 * lookups go through find_text, which accepts every number because one may come from another
 * computer, and each has its own fallback for a number that isn't found.
 */
#include "base/errors/io_result.h"

#include <cerrno>

namespace base {

namespace {

constexpr const char* unknown_key = "kl.file_manager.error.unknown";

struct result_text_t {
    const char* name;
    const char* key;
};
// The position is the number: entry 3 belongs to io_file_not_found. An entry inserted or left out
// here shifts the texts of those behind it.
constexpr result_text_t results[] = {
    {"io_ok", "kl.file_manager.error.ok"},
    {"io_invalid_handle", "kl.file_manager.error.invalid_handle"},
    {"io_no_such_directory", "kl.file_manager.error.no_such_directory"},
    {"io_file_not_found", "kl.file_manager.error.file_not_found"},
    {"io_access_denied", "kl.file_manager.error.access_denied"},
    {"io_invalid_parameter", "kl.file_manager.error.invalid_parameter"},
    {"io_invalid_path", "kl.file_manager.error.invalid_path"},
    {"io_file_busy", "kl.file_manager.error.file_busy"},
    {"io_unknown_error", unknown_key},
    {"io_not_implemented", "kl.file_manager.error.not_implemented"},
    {"io_already_exists", "kl.file_manager.error.already_exists"},
    {"io_end_of_file", "kl.file_manager.error.end_of_file"},
    {"io_async_operation", unknown_key},
    {"io_dir_not_empty", "kl.file_manager.error.dir_not_empty"},
    {"io_internal_error", unknown_key},
    {"io_filename_too_long", "kl.file_manager.error.filename_too_long"},
};
constexpr result_text_t own_results[] = {
    // from io_disk_full
    {"io_disk_full", "kl.file_manager.error.disk_full"},
    {"io_connection_lost", "kl.file_manager.error.connection_lost"},
};

const result_text_t* find_text(uint32_t code) { // null where it is none of them
    if (code < std::size(results))
        return &results[code];
    // The subtraction is unsigned, so one comparison covers both ends: 101 gives 1, the second
    // entry, while 102 gives 2 and 16 wraps to 4294967212, both out of range.
    return code - io_disk_full < std::size(own_results) ? &own_results[code - io_disk_full] : nullptr;
}

} // namespace

const char* io_result_name(uint32_t code) {
    const result_text_t* const found = find_text(code);
    return found ? found->name : "unknown";
}

const char* io_result_key(uint32_t code) {
    const result_text_t* const found = find_text(code);
    return found ? found->key : unknown_key;
}

// Meant for a call that has failed: 0 falls to the default and comes out as io_unknown_error, not
// as io_ok.
io_result_t errno_to_io_result(int error) {
    switch (error) {
    case EPERM:
    case EACCES:
    case EROFS:
        return io_access_denied;
    case ENOENT:
        return io_file_not_found;
    case EINTR:
    case EAGAIN:
        return io_file_busy;
    case EBADF:
    case EINVAL:
        return io_invalid_handle;
    case EEXIST:
        return io_already_exists;
    case ENOTDIR:
        return io_no_such_directory;
    case EFBIG:
        return io_invalid_parameter;
    case ENAMETOOLONG:
        return io_invalid_path;
    case ENOTSUP:
        return io_not_implemented;
    default:
        return io_unknown_error;
    }
}

} // namespace base
