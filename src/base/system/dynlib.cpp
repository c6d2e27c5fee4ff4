#include "base/system/dynlib.h"

#include <dlfcn.h>

namespace base {

dynlib_t::dynlib_t(std::initializer_list<const char*> names) {
    for (const char* const name : names) {
        handle_ = dlopen(name, RTLD_LAZY);
        if (handle_)
            return;
    }
    log_write_l4(log_, "%s doesn't load: %s", *names.begin(), dlerror());
}

void dynlib_t::close() {
    if (handle_ && dlclose(handle_) != 0)
        log_write_l4(log_, "a library doesn't close: %s", dlerror());
    handle_ = nullptr;
}

void* dynlib_t::find(const char* name) const {
    void* const symbol = handle_ ? dlsym(handle_, name) : nullptr;
    if (handle_ && !symbol)
        log_write_l4(log_, "%s is missing: %s", name, dlerror());
    return symbol;
}

} // namespace base
