#include "desktop/bus_thread.h"

#include <gio/gio.h>

namespace app {

// GLib isn't built for the thread sanitizer, which therefore sees none of its locks. For test builds;
// programs with windows know more.
extern "C" __attribute__((weak)) const char* __tsan_default_suppressions() {
    return "called_from_lib:libglib-2.0.so.0\n"
           "called_from_lib:libgobject-2.0.so.0\n"
           "called_from_lib:libgio-2.0.so.0\n"
           "mutex:libgdk\n"
           "mutex:libgtk\n";
}

bus_thread_t::bus_thread_t() : context_(g_main_context_new()), end_(g_cancellable_new()) {
    open();
    thread_.start("bus");
}

bus_thread_t::~bus_thread_t() {
    post([this] { is_ending_ = true; });
    thread_.join();
    clear();
    g_object_unref(end_);
    g_main_context_unref(context_);
}

void bus_thread_t::wake(bool was_empty) {
    if (was_empty)
        g_main_context_wakeup(context_);
}

void bus_thread_t::run() {
    g_main_context_push_thread_default(context_);
    while (goes_on()) {
        run_queued();
        g_main_context_iteration(context_, goes_on());
    }
    g_cancellable_cancel(end_);
    close();
    while (waiters_ > 0)
        g_main_context_iteration(context_, TRUE);
    g_main_context_pop_thread_default(context_);
}

} // namespace app
