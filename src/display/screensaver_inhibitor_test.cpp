/*
 * Lets the inhibitor work against an X server and asks xset whether the timeout of 600 goes to 0
 * and comes back. One lambda runs the whole course and returns 0 or the number of the check that
 * failed, so the same steps serve in this process and in a child.
 */
#include "display/screensaver_inhibitor.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/test_desktop.h"

namespace app {
namespace {

// The tool itself, which holds the X server's own screen saver where there is no desktop.
TEST(screensaver_inhibitor, holds_the_screen_saver_unseen_but_not_as_root) {
    log_set_file_path("/dev/null");
    setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/none", 1); // else the tool starts one, and waits for it
    const test_desktop_t desktop({640, 480});
    desktop.run({"xsetroot", "-solid", "#FFFFFF"});
    desktop.run({"xset", "s", "600"});
    const auto is_held = [&] { return desktop.run({"xset", "q"}).find("timeout:  0 ") != std::string::npos; };
    const auto work = [&] {
        x_dispatcher_t x11;
        screensaver_inhibitor_t inhibitor(x11);
        inhibitor.suspend();
        inhibitor.suspend();
        // Root gets no tool, so suspend() starts nothing and one look is enough.
        if (getuid() == 0)
            return is_held() ? 1 : 0;
        if (!eventually(is_held))
            return 2;
        if (desktop.pixel({0, 0}) != "#FFFFFF")
            return 3;
        inhibitor.resume();
        return eventually([&] { return !is_held(); }) ? 0 : 4;
    };
    if (getuid() == 0) {
        EXPECT_EQ(work(), 0);
    }
    const std::string written = desktop.path("written");
    // setuid() can't be taken back, so a child gives up root. It opens the file before that, and
    // the tool inherits it as its error output.
    EXPECT_EQ(child_process_t([&] {
                  const int file = open(written.c_str(), O_WRONLY | O_CREAT, 0644);
                  dup2(file, STDERR_FILENO);
                  setenv("USER", "nobody", 1);
                  return getuid() == 0 && setuid(ordinary_user_id) ? 9 : work();
              }).wait(),
              0);
    EXPECT_EQ(read_file(written), "") << "what the tool has to say";
}

} // namespace
} // namespace app
