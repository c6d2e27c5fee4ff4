#include "ui/toolkit/dialog.h"

#include <gtest/gtest.h>

#include "ui/test_windows.h"

namespace app {
namespace {

struct low_dialog_screen_t {
    low_dialog_screen_t() { test_screen = {1024, 300}; }
};
class dialog_on_a_low_screen : low_dialog_screen_t, public testing::Test {};

TEST_F(dialog_on_a_low_screen, leads_to_its_text_below_a_long_title) {
    test_windows();
    dialog_area_t area{label("behind")};
    string_t title;
    for (int i = 0; i < 40; ++i)
        title.append_separated("minutes", " ");
    window_t window({.title = "test", .size = {600, 200}}, area);
    window.show();
    area.show_dialog(message_dialog({.title = title}, "The text"));
    use_windows([&](test_desktop_t& desktop) {
        const point_t place = desktop.wait_for(title.c_str()).place.top_left() + point_t{20, 20};
        for (int i = 0; i < 20; ++i)
            desktop.click(place, 5); // the wheel
        desktop.wait_for("The text");
        desktop.wait_for("OK");
    });
}

} // namespace
} // namespace app
