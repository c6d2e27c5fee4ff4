#pragma once

#include "base/names.h"
#include "base/text/string.h"
#include "display/x_dispatcher.h"

namespace app {

// Keeps the screen saver away, and with it the screen lock, while somebody works here from afar. The tool
// xdg-screensaver knows how each desktop is told. It follows a window that nobody sees: when that goes, also
// since this process is killed, the screen saver comes back. The user root has no desktop, and no screen
// saver to hold.
class screensaver_inhibitor_t {
public:
    explicit screensaver_inhibitor_t(x_dispatcher_t& x11);
    ~screensaver_inhibitor_t() { resume(); }
    screensaver_inhibitor_t(const screensaver_inhibitor_t&) = delete;
    screensaver_inhibitor_t& operator=(const screensaver_inhibitor_t&) = delete;

    // Do nothing the second time. The tool works on after they return.
    void suspend();
    void resume();

private:
    void run(const char* verb) const;

    const log_source_t log_{"screen saver"};
    x_dispatcher_t& x11_;
    const string_t tool_; // "" where there is none
    unsigned long window_ = 0;
};

} // namespace app
