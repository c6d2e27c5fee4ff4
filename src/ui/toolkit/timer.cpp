#include "ui/toolkit/timer.h"

#include <glib.h>

#include "base/errors/call_logged.h"

namespace app {

void ui_timer_t::start(uint32_t interval_ms) {
    stop();
    const GSourceFunc expired = [](gpointer timer) -> gboolean {
        static const log_source_t log("timer");
        const callable_t<void()> call = static_cast<ui_timer_t*>(timer)->expired_;
        call_logged(log, call);
        return TRUE; // a timer that is gone has taken its source with it
    };
    source_ = g_timeout_add(interval_ms, expired, this);
}

void ui_timer_t::stop() {
    if (source_)
        g_source_remove(std::exchange(source_, 0));
}

} // namespace app
