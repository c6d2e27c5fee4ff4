#include "base/errors/call_logged.h"

#include <exception>

namespace base {

bool call_logged(const log_source_t& log, const callable_t<void()>& call) {
    try {
        call();
        return true;
    } catch (const exception_t& error) {
        log_write_l4(log, "a call ended with an exception: %S", error.message());
    } catch (const std::exception& error) {
        log_write_l4(log, "a call ended with an exception: %s", error.what());
    } catch (...) {
        log_write_l4(log, "a call ended with an unknown exception");
    }
    return false;
}

} // namespace base
