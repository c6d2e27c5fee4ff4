// The window in which a user meets all who see his computer.

#include "app/backend_runner.h"
#include "base/system/memory.h"
#include "ui/accept/callers_window.h"
#include "ui/toolkit/gtk_thread.h"
#include "ui/toolkit/texts.h"

namespace app {

int run_backend(const process_start_t& start, const role_t& role) {
    keep_freed_memory();
    try {
        gtk_thread_t ui;
        backend_runner_t runner(start, role, ui, {&ui, &gtk_thread_t::quit});
        set_translations(load_translations(runner.settings()));
        callers_window_t window({.settings = runner.settings(),
                                 .ui = ui,
                                 .injector = runner.desktop().injector,
                                 .end_sessions = {&runner, &backend_runner_t::end_sessions},
                                 .end_if_unused = {&runner, &backend_runner_t::end_if_unused}});
        if (!runner.start(&window))
            return 1;
        ui.run();
    } catch (const exception_t& error) {
        log_write_l4("backend", "can't start: %S", error.message());
        return 1;
    }
    return 0;
}

} // namespace app
