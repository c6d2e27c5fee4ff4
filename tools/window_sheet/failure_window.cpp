/*
 * Takes pictures of the window that stands in for the others when the program can't start, once
 * for each of two reasons.
 */
#include "ui/main/failure_window.h"

#include "ui/test_windows.h"
#include "window_sheet/sheet.h"

namespace app {
namespace {

TEST(failure_window, in_place_of_them) {
    use_windows([&](test_desktop_t& desktop) {
        std::optional<failure_window_t> window;
        test_windows().thread.send(
            [&] { window.emplace(tr("kl.linux.root_dialog.text"), callable_t<void()>()); });
        desktop.wait_for("OK");
        take_picture("started by root");
        test_windows().thread.send([&] {
            window.emplace(
                string_format(runtime_format(tr("kl.linux.no_settings")), "/home/somebody/.kelvane"),
                callable_t<void()>());
        });
        desktop.wait_for("OK");
        take_picture("no settings");
        // The window is built and destroyed on the windows' thread. Without this reset the
        // optional would destroy it at the end of the lambda, on the test's own thread.
        test_windows().thread.send([&] { window.reset(); });
    });
}

} // namespace
} // namespace app
