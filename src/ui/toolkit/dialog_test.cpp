#include "ui/toolkit/dialog.h"

#include <gtest/gtest.h>

#include "base/system/clocks.h"
#include "ui/test_windows.h"
#include "ui/toolkit/entry.h"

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

class name_form_t final : public dialog_t {
public:
    name_form_t() : dialog_t({.is_form = true}) { set_content(name_); }
    void grab_focus() override { name_.grab_focus(); }

private:
    entry_t name_;
};

TEST(form, is_back_after_what_comes_over_it) {
    test_windows();
    dialog_area_t area{label("behind")};
    window_t window({.title = "test", .size = {600, 400}}, area);
    window.show();
    area.show_dialog(std::make_unique<name_form_t>());
    use_windows([&](test_desktop_t& desktop) {
        sleep_ms(700); // until it takes keys
        desktop.type("half");
        desktop.wait_for("half");
        for (const char* const text : {"The first", "The second"}) // takes the place of the first
            test_windows().thread.send([&] { area.show_dialog(message_dialog({}, text)); });
        desktop.wait_for("The second");
        EXPECT_FALSE(desktop.shows("half"));
        desktop.click("OK");
        desktop.wait_for("half");
        desktop.type("-written");
        desktop.wait_for("half-written");
        EXPECT_FALSE(desktop.shows("behind"));
    });
}

} // namespace
} // namespace app
