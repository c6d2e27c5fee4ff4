#include "display/screensaver_inhibitor.h"

#include <X11/Xlib.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/processes/process.h"
#include "base/text/format.h"

namespace app {

screensaver_inhibitor_t::screensaver_inhibitor_t(x_dispatcher_t& x11)
    : x11_(x11), tool_(getuid() != 0 ? find_program("xdg-screensaver") : string_t()) {
    if (tool_.is_empty())
        log_write_l4(log_, "xdg-screensaver can't be used here");
}

void screensaver_inhibitor_t::suspend() {
    if (window_)
        return;
    log_write_l6(log_, "suspended");
    x11_.send([this] {
        window_ = XCreateWindow(
            x11_.display(), x11_.root_window(), 0, 0, 1, 1, 0, 0, InputOnly, nullptr, 0, nullptr);
        XSync(x11_.display(), False); // the tool looks for it
    });
    run("suspend");
}

void screensaver_inhibitor_t::resume() {
    if (!window_)
        return;
    log_write_l6(log_, "resumed");
    // The tool sees the window go. Asked to resume, it would complain that there is none any more. Only
    // without xprop it has to be asked, since it can't watch then.
    if (find_program("xprop").is_empty())
        run("resume");
    x11_.send([this] {
        XDestroyWindow(x11_.display(), window_);
        XFlush(x11_.display());
    });
    window_ = 0;
}

void screensaver_inhibitor_t::run(const char* verb) const {
    if (tool_.is_empty())
        return;
    // The shell ends at once and leaves the tool to the system, so nobody has to wait for its end.
    const string_t window = string_format("%lu", window_);
    const process_handle_t shell =
        process_start({.arguments = {"sh", "-c", "\"$0\" \"$@\" &", tool_, verb, window}});
    if (shell.is_set())
        waitpid(shell.pid, nullptr, 0);
}

} // namespace app
