/*
 * Throws the exception in flight once more to sort it by type; outside a handler the bare throw
 * ends the process.
 */
#include "base/errors/call_logged.h"

#include <exception>

namespace base {

void log_exception(const log_source_t& log) {
    try {
        throw;
    } catch (const std::exception& error) {
        log_write_l4(log, "a call ended with an exception: %s", error.what());
    } catch (...) {
        log_write_l4(log, "a call ended with an unknown exception");
    }
}

} // namespace base
