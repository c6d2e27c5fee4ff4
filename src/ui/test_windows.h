#pragma once

#include <functional>
#include <thread>

#include "base/test_desktop.h"
#include "ui/toolkit/gtk_thread.h"

// For tests only.
namespace app {

// The test's own windows on a real desktop, used by a person on a thread of their own:
//
//   button_t ok("OK", [&] { ++clicks; });
//   window_t window({.title = "test"}, ok);
//   window.show();
//   use_windows([&](test_desktop_t& desktop) {
//       desktop.click("OK");
//       EXPECT_TRUE(eventually([&] { return clicks == 1; }));
//   });
//
// DPI=192 in the environment runs them as on a dense screen, which has as many more pixels.
inline extent_t test_screen = {1024, 768}; // at 96 dpi, until the first use
inline int32_t test_dpi() {
    const char* const dpi = std::getenv("DPI");
    return dpi ? std::atoi(dpi) : 96;
}
struct test_windows_t {
    test_windows_t() : desktop(test_screen.scale_rounded(test_dpi() / 96.0)), is_ready(prepare()) {
        desktop.start_window_manager();
    }
    bool prepare() { // what GTK asks for when it starts
        log_set_file_path(desktop.path("log"));
        if (test_dpi() != 96)
            desktop.run({"sh", "-c", "echo Xft.dpi: $DPI | xrdb -nocpp -merge"});
        return true;
    }
    test_desktop_t desktop;
    const bool is_ready;
    gtk_thread_t thread;
};
inline test_windows_t& test_windows() { // GTK can't change its display, so there is one for all tests
    static test_windows_t windows;
    return windows;
}

inline void use_windows(const std::function<void(test_desktop_t&)>& person) {
    test_windows_t& windows = test_windows();
    std::thread thread;
    windows.thread.post([&] { // once it runs: before, it takes no send()
        thread = std::thread([&] {
            try {
                person(windows.desktop);
            } catch (const std::exception& error) {
                ADD_FAILURE() << error.what();
            }
            windows.thread.quit();
        });
    });
    windows.thread.run();
    thread.join();
}

} // namespace app
