#include "ui/main/test_main_window.h"

namespace app {
namespace {

using half_filled = main_window_test_t;

// Somebody who goes elsewhere before he has done with a form.
TEST_F(half_filled, is_never_lost_unasked) {
    const auto show_book = [&] {
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::address_book); });
    };
    use_windows([&](test_desktop_t& desktop) {
        show_book();
        desktop.click("Add Entry...");
        desktop.wait_for("New Address:");
        desktop.type("half");
        desktop.click("New Session"); // the first page's tab
        EXPECT_TRUE(eventually([&] { return !desktop.shows("half"); }));
        desktop.click("Address Book");
        desktop.wait_for("half");
        desktop.type("-written"); // he goes on where he was
        for (const char* const way_out : {"ctrl+w", "alt+F4"}) {
            SCOPED_TRACE(way_out);
            desktop.wait_for("half-written");
            desktop.press(way_out);
            desktop.wait_for("Unsaved Changes");
            EXPECT_FALSE(desktop.shows("half-written"));
            desktop.click("Cancel");
        }
        desktop.wait_for("half-written");
        EXPECT_FALSE(has_ended);
        desktop.press("alt+F4");
        desktop.click("OK");
        EXPECT_TRUE(eventually([&] { return has_ended.load(); }));
    });
}

} // namespace
} // namespace app
