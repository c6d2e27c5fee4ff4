#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace base {

// The outcome of every file operation. The numbers travel between computers.
enum [[nodiscard]] io_result_t : uint32_t{
    io_ok,
    io_invalid_handle,
    io_no_such_directory,
    io_file_not_found,
    io_access_denied,
    io_invalid_parameter,
    io_invalid_path,
    io_file_busy,
    io_unknown_error,
    io_not_implemented,
    io_already_exists,
    io_end_of_file,
    io_async_operation, // no failure: the result comes later through a callback
    io_dir_not_empty,
    io_internal_error,
    io_filename_too_long,
    io_disk_full = 100, // for others that don't know it, an unknown error; as the next one
    io_connection_lost,
};
using fs_error_t = io_result_t;

const char* io_result_name(uint32_t code); // "unknown" for what is none of them
const char* io_result_key(uint32_t code);  // the translation key of the text that a user sees
io_result_t errno_to_io_result(int error);

} // namespace base
