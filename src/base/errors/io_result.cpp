#include "base/errors/io_result.h"

#include <cerrno>

namespace base {

namespace {

constexpr const char* unknown_key = "kl.file_manager.error.unknown";

constexpr struct {
    const char* name;
    const char* key;
} results[] = {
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

} // namespace

const char* io_result_name(uint32_t code) {
    return code < std::size(results) ? results[code].name : code == io_disk_full ? "io_disk_full" : "unknown";
}

const char* io_result_key(uint32_t code) {
    return code < std::size(results) ? results[code].key
           : code == io_disk_full    ? "kl.file_manager.error.disk_full"
                                     : unknown_key;
}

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
