#include "channels/pulse_library.h"

#include "base/errors/log.h"
#include "base/names.h"
#include "base/system/dynlib.h"

namespace app {

namespace {

const pulse_library_t* load() {
    const log_source_t log("sound");
    const dynlib_t file{"libpulse.so.0", "libpulse.so", "libpulse.so.0.20.0"};
    static pulse_library_t library;
    bool is_whole = file.is_loaded();
    const auto find = [&]<class T>(T*& function, const char* name) {
        function = is_whole ? file.symbol<T>(name) : nullptr;
        is_whole = is_whole && function;
    };
#define KELVANE_PULSE_FIND(name) find(library.name, "pa_" #name);
    KELVANE_PULSE_FUNCTIONS(KELVANE_PULSE_FIND)
#undef KELVANE_PULSE_FIND
    if (!is_whole)
        log_write_l4(log, "Audio cannot be enabled. Please install libpulse.");
    return is_whole ? &library : nullptr;
}

} // namespace

const pulse_library_t* pulse_library() {
    static const pulse_library_t* const library = load();
    return library;
}

} // namespace app
