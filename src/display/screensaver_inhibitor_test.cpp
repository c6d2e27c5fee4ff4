#include "display/screensaver_inhibitor.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/test_desktop.h"

namespace app {
namespace {

TEST(screensaver_inhibitor, tells_the_tool_of_its_window_but_not_as_root) {
    const test_desktop_t desktop({640, 480});
    const std::string told = desktop.path("told");
    write_file(desktop.path("xdg-screensaver"), "#!/bin/sh\necho \"$@\" >>" + told + "\n");
    chmod(desktop.path("xdg-screensaver").c_str(), 0755);
    setenv("PATH", (desktop.path("") + ":" + getenv("PATH")).c_str(), 1);
    const auto hold_for_a_moment = [] {
        x_dispatcher_t x11;
        screensaver_inhibitor_t inhibitor(x11);
        inhibitor.suspend();
        inhibitor.suspend();
        return 0;
    };
    if (getuid() == 0) {
        hold_for_a_moment();
        ASSERT_EQ(child_process_t([&] { return setuid(ordinary_user_id) ? 1 : hold_for_a_moment(); }).wait(),
                  0);
    } else {
        hold_for_a_moment();
    }
    std::string window, same_window, verb, next_verb;
    EXPECT_TRUE(eventually([&] {
        std::istringstream lines(read_file(told));
        return !!(lines >> verb >> window >> next_verb >> same_window);
    }));
    EXPECT_EQ(window, same_window);
    EXPECT_GT(std::stoul(window), 0u);
    EXPECT_NE(verb, next_verb); // one after the other, but each on its own
}

} // namespace
} // namespace app
