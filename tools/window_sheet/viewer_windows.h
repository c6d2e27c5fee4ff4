/*
 * Adds steps to the fixture of the main window that tests of the viewer can share: ending a call
 * with a result, giving the network a relay state, and picturing dialogs.
 */
#pragma once

#include <initializer_list>
#include <utility>

#include "ui/main/test_main_window.h"
#include "window_sheet/sheet.h"

namespace app {

class viewer_windows : public main_window_test_t {
protected:
    void call_and_hear(result_t result) {
        test_other_host_t& host = call();
        // The end must meet a call that is under way, so the host hears it first.
        EXPECT_TRUE(host.hears("call"));
        host.tell(local::end_t(result));
    }
    void set_relay(vorlix::relay_state_t state, result_t result = result_success) {
        const auto now = make_ref<ipc::network_state_t>();
        now->port = 7070;
        now->relay.state = state;
        now->relay.last_result = result;
        set_network(now);
    }
    // Each item opens a dialog that says this.
    static void take_pictures_of_dialogs(test_desktop_t& desktop,
                                         std::initializer_list<std::pair<const char*, const char*>> items) {
        for (const auto& [item, text] : items) {
            // Choosing an item closes the menu, so it is opened anew each time. A dialog needs a
            // "Cancel" button to be used here.
            desktop.click("Actions");
            desktop.click(item);
            desktop.wait_for(text);
            take_picture(item);
            desktop.click("Cancel");
        }
    }
};

} // namespace app
