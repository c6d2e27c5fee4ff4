#include "base/errors/exception.h"

#include "base/errors/io_result.h"
#include "base/errors/log.h"
#include "base/text/format.h"

namespace base {

exception_t::exception_t(const log_source_t& source, const string_t& text)
    : message_(string_format("%S: %S", source.name(), text)) {}

invalid_argument_exception_t::invalid_argument_exception_t(const string_t& parameter)
    : exception_t(parameter.is_empty()
                      ? string_t("An invalid argument was passed to a function.")
                      : string_format("An invalid argument was passed as parameter \"%S\".", parameter)) {}

null_pointer_exception_t::null_pointer_exception_t(const log_source_t& source)
    : exception_t("Null pointer exception in " + source.name()) {}

unix_exception_t::unix_exception_t(int error, const string_t& context)
    : exception_t(
          string_format("%S (%i)", context.is_empty() ? string_t("syscall failed") : context, error)) {}

file_io_exception_t::file_io_exception_t(const string_t& detail)
    : exception_t("File I/O error: " + detail), error_code_(io_unknown_error) {}

file_io_exception_t::file_io_exception_t(uint32_t code)
    : exception_t(string_format("File error: %s", io_result_name(code))), error_code_(code) {}

strconv_exception_t::strconv_exception_t(const string_t& text, const char* type)
    : exception_t(string_format("String conversion error: \"%S\" -> %S", text, type)) {}

key_not_found_exception_t::key_not_found_exception_t(int key)
    : exception_t(string_format("Key '%d' is not found", key)) {}

} // namespace base
