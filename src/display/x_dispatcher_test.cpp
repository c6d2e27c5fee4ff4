#include "display/x_dispatcher.h"

#include <gtest/gtest.h>

#include <atomic>

#include "base/test_desktop.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>

namespace app {
namespace {

TEST(x_dispatcher, raises_where_there_is_no_display) {
    EXPECT_THROW(x_dispatcher_t(":987"), x11_exception_t);
}

TEST(x_dispatcher, hears_events_that_come_while_it_waits_for_answers) {
    const test_desktop_t desktop({640, 480});
    x_dispatcher_t x11;
    x11.select_input(x11.root_window(), PropertyChangeMask);
    x11.select_input(x11.root_window(), SubstructureNotifyMask); // takes nothing away
    std::atomic<int> heard = 0;
    x11.add_handler(PropertyNotify, {&heard, [&](XEvent&) { ++heard; }});
    for (int i = 1; i <= 50; ++i) {
        x11.send([&] {
            XChangeProperty(
                x11.display(), x11.root_window(), XA_WM_NAME, XA_STRING, 8, PropModeReplace, nullptr, 0);
            XSync(x11.display(), False); // takes the event off the connection
        });
        ASSERT_TRUE(eventually([&] { return heard == i; })) << i;
    }
    x11.remove_handler(PropertyNotify, &heard);
    x11.send([&] {
        XDeleteProperty(x11.display(), x11.root_window(), XA_WM_NAME);
        XDeleteProperty(x11.display(), 12345, XA_WM_NAME); // an error is logged, and no more
        XSync(x11.display(), False);
    });
    x11.send([] {});
    EXPECT_EQ(heard, 50);
}

TEST(x_dispatcher, gives_all_handlers_the_data_of_xinput_events) {
    test_desktop_t desktop({640, 480});
    x_dispatcher_t x11;
    std::atomic<int> keys = 0, buttons = 0;
    x11.select_xi_event(XI_RawKeyPress, true);
    x11.select_xi_event(XI_RawButtonPress, true);
    for (int i = 0; i < 2; ++i)
        x11.add_handler(GenericEvent,
                        {&keys, [&](XEvent& event) {
                             EXPECT_EQ(event.xcookie.extension, x11.xinput_opcode());
                             const auto* raw = static_cast<XIRawEvent*>(event.xcookie.data);
                             ++(raw->evtype == XI_RawKeyPress && raw->detail > 0 ? keys : buttons);
                         }});
    desktop.press("a");
    desktop.click(point_t{100, 100});
    EXPECT_TRUE(eventually([&] { return keys == 2 && buttons == 2; }));
}

TEST(x_dispatcher, ends_the_process_when_the_x_server_goes) {
    test_desktop_t desktop({640, 480});
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    child_process_t process([&] {
        x_dispatcher_t x11;
        if (write(ends[1], "", 1) == 1)
            pause();
        return 0;
    });
    char byte = 0;
    ASSERT_EQ(read(ends[0], &byte, 1), 1);
    desktop.stop_server();
    EXPECT_EQ(process.wait(), 1);
    close(ends[0]);
    close(ends[1]);
}

} // namespace
} // namespace app
