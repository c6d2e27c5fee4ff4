#include "ui/toolkit/window.h"

#include <gtest/gtest.h>

#include <optional>

#include "ui/test_windows.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/test_signals.h"

namespace app {
namespace {

TEST(window, draws_nothing_before_it_has_its_place) {
    test_windows();
    window_t window({.title = "test", .size = {300, 200}}, label("text"));
    for (int i = 0; i < 3; ++i) {
        signal_count_t mapped("map-event"), drawn("expose-event");
        window.show();
        while (mapped.value == 0) {
            EXPECT_EQ(drawn.value, 0);
            gtk_main_iteration();
        }
        while (drawn.value == 0)
            gtk_main_iteration();
        window.hide();
    }
}

TEST(window, fits_between_the_panels_with_its_title) {
    gtk_thread_t& ui = test_windows().thread;
    constexpr int32_t panel_height = 60;
    std::optional<test_panel_t> panel(std::in_place, panel_height);
    window_t window({.title = "test", .size = {3000, 3000}}, label("text"));
    use_windows([&](test_desktop_t& desktop) {
        EXPECT_TRUE(eventually([&] { // the window manager has seen it
            return desktop.run({"xprop", "-root", "_NET_WORKAREA"}).find(", 708") != std::string::npos;
        }));
        const auto fits = [&] {
            const auto place = desktop.find_window("test");
            return place && place->top > 0 && place->bottom <= test_screen.height - panel_height &&
                   place->height() > 600 && place->right <= test_screen.width;
        };
        ui.send([&] { window.show(); });
        EXPECT_TRUE(eventually(fits));
        ui.send([&] { window.set_content(column({}, gap({10, 3000}))); }); // and when it grows
        EXPECT_TRUE(eventually(fits));
        ui.send([&] { panel.reset(); });
    });
}

// Somebody calls while he writes there, and his next keys would be for another program.
TEST(window, stays_where_the_window_manager_makes_no_icon) {
    gtk_thread_t& ui = test_windows().thread;
    entry_t entry;
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, entry));
    gtk_window_set_type_hint(GTK_WINDOW(window.gtk()), GDK_WINDOW_TYPE_HINT_TOOLBAR); // it has none
    use_windows([&](test_desktop_t& desktop) {
        const auto writes = [&](const char* key, const char* text) {
            desktop.press(key);
            return eventually([&] { return desktop.find(text).has_value(); });
        };
        ui.send([&] {
            window.show();
            entry.grab_focus();
        });
        desktop.turn_to("test");
        wait_for_keys(window);
        ui.send([&] { window.minimize(); });
        EXPECT_TRUE(writes("a", "a"));
        ui.send([&] { window.show_aside(); });
        EXPECT_TRUE(writes("b", "ab"));
    });
}

} // namespace
} // namespace app
