#pragma once

#include <gtk/gtk.h>

#include <algorithm>
#include <atomic>

#include "ui/test_windows.h"

// For tests only.
namespace app {

// Whether somebody who writes in the test's windows has paused for so long that a shield falls. On a busy
// machine that happens to who writes on without a pause, too, and then his keys count.
class test_pauses_t {
public:
    test_pauses_t() {
        test_windows().thread.send([this] { snooper_ = gtk_key_snooper_install(&test_pauses_t::see, this); });
    }
    ~test_pauses_t() {
        test_windows().thread.send([this] { gtk_key_snooper_remove(snooper_); });
    }
    test_pauses_t(const test_pauses_t&) = delete;
    test_pauses_t& operator=(const test_pauses_t&) = delete;

    bool were_long() const { return longest_ms_ >= 500; }

private:
    static int see(GtkWidget* /*widget*/, GdkEventKey* event, void* self) {
        auto& pauses = *static_cast<test_pauses_t*>(self);
        if (pauses.last_ms_ != 0) // as the X server counts it
            pauses.longest_ms_ = std::max<uint32_t>(pauses.longest_ms_, event->time - pauses.last_ms_);
        pauses.last_ms_ = event->time;
        return FALSE;
    }

    unsigned snooper_ = 0;
    uint32_t last_ms_ = 0;
    std::atomic<uint32_t> longest_ms_ = 0;
};

} // namespace app
