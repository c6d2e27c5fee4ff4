#pragma once

#include <gtk/gtk.h>

// For tests and benchmarks.
namespace app {

// Counts a signal of all widgets.
class signal_count_t {
public:
    explicit signal_count_t(const char* signal)
        : signal_(g_signal_lookup(signal, GTK_TYPE_WIDGET)),
          hook_(g_signal_add_emission_hook(signal_, 0, &signal_count_t::count, this, nullptr)) {}
    ~signal_count_t() { g_signal_remove_emission_hook(signal_, hook_); }
    int value = 0;

private:
    static gboolean count(GSignalInvocationHint* /*hint*/, guint, const GValue*, gpointer self) {
        ++static_cast<signal_count_t*>(self)->value;
        return true;
    }
    const guint signal_;
    const gulong hook_;
};

} // namespace app
