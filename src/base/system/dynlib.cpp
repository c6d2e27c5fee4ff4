/*
 * Opens the first library that loads and looks up symbols in it, logging what is missing.
 */
#include "base/system/dynlib.h"

#include <dlfcn.h>

#include "base/errors/log.h"

namespace base {

dynlib_t::dynlib_t(std::initializer_list<const char*> names) {
    for (const char* const name : names) {
        handle_ = dlopen(name, RTLD_LAZY);
        if (handle_)
            return;
    }
    log_write_l4("dynlib", "%s doesn't load: %s", *names.begin(), dlerror());
}

void* dynlib_t::find(const char* name) const {
    // A null handle must not reach dlsym: glibc takes it for RTLD_DEFAULT and would search the
    // whole program.
    void* const symbol = handle_ ? dlsym(handle_, name) : nullptr;
    if (handle_ && !symbol)
        log_write_l4("dynlib", "%s is missing: %s", name, dlerror());
    return symbol;
}

} // namespace base
