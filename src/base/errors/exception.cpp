/*
 * Builds the texts of those exceptions whose wording depends on their arguments. Each text is
 * complete before the base class stores it, so what() only hands out a pointer. An empty parameter
 * or context selects a general wording: error 13 alone gives "syscall failed (13)".
 */
#include "base/errors/exception.h"

#include "base/errors/log.h"
#include "base/text/format.h"

namespace base {

exception_t::exception_t(const log_source_t& source, const string_t& text)
    : message_(string_format("%S: %S", source.name(), text)) {}

invalid_argument_exception_t::invalid_argument_exception_t(const string_t& parameter)
    : exception_t(parameter.is_empty()
                      ? string_t("An invalid argument was passed to a function.")
                      : string_format("An invalid argument was passed as parameter \"%S\".", parameter)) {}

unix_exception_t::unix_exception_t(int error, const string_t& context)
    : exception_t(
          string_format("%S (%i)", context.is_empty() ? string_t("syscall failed") : context, error)) {}

strconv_exception_t::strconv_exception_t(const string_t& text, const char* type)
    : exception_t(string_format("String conversion error: \"%S\" -> %S", text, type)) {}

} // namespace base
