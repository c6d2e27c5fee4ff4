#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <atomic>
#include <cmath>

#include "ui/test_double_click.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/time_line.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(control, is_clicked_by_what_goes_down_and_up_on_it) {
    test_windows();
    std::atomic<int> clicks = 0;
    button_t ok("OK", [&] { ++clicks; });
    button_t off("Off", [&] { clicks += 100; });
    off.set_enabled(false);
    window_t window({.title = "test", .size = {300, 200}}, column({.spacing = 10, .border = 30}, ok, off));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto has_clicks = [&](int count) { return eventually([&] { return clicks == count; }); };
        const point_t at = desktop.wait_for("OK").place.center();
        const point_t beside = {at.x, at.y + 120};
        desktop.click(at);
        EXPECT_TRUE(has_clicks(1));

        // Leaving in the midst of a click takes it back, unless the pointer returns.
        desktop.hold();
        desktop.move(beside);
        desktop.release();
        desktop.move(at);
        desktop.hold();
        desktop.move(beside);
        desktop.move(at);
        desktop.release();
        EXPECT_TRUE(has_clicks(2));
        // What goes down elsewhere is no click, nor is another button.
        desktop.move(beside);
        desktop.hold();
        desktop.move(at);
        desktop.release();
        desktop.click(at, 3);
        desktop.click("Off");
        desktop.click(at);
        EXPECT_TRUE(has_clicks(3));

        for (const char* key : {"Return", "KP_Enter", "space", "a"})
            desktop.press(key);
        desktop.click(at);
        EXPECT_TRUE(has_clicks(7));
    });
}

TEST(control, survives_what_its_handler_does) {
    test_windows();
    std::atomic<int> calls = 0;
    auto window = std::make_unique<window_t>(window_style_t{.title = "test", .size = {300, 300}});
    std::unique_ptr<button_t> gone;
    gone = std::make_unique<button_t>("Delete me", [&] {
        gone.reset();
        ++calls;
    });
    const auto close = [&] {
        window.reset();
        ++calls;
    };
    auto entry = std::make_unique<entry_t>(entry_style_t{}, close);
    entry->on_change([&] {
        ++calls;
        throw exception_t("a mistake in a handler");
    });
    window->set_content(column({.spacing = 10, .border = 30},
                               *gone,
                               button("Throw", [] { throw exception_t("a mistake in a handler"); }),
                               std::move(entry)));
    window->show();
    use_windows([&](test_desktop_t& desktop) {
        const auto has_calls = [&](int count) { return eventually([&] { return calls == count; }); };
        desktop.click("Throw");
        desktop.click("Delete me");
        EXPECT_TRUE(has_calls(1));
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Delete me"); }));
        desktop.press("Tab"); // from the button to the entry
        desktop.press("Tab");
        desktop.type("ab");
        EXPECT_TRUE(has_calls(3));
        desktop.press("Return");
        EXPECT_TRUE(has_calls(4));
        EXPECT_TRUE(eventually([&] { return !desktop.find_window("test"); }));
    });
}

// The Tab key goes on beside it, and not at the upper edge of the window.
TEST(control, leads_on_from_its_place_when_it_goes) {
    test_windows();
    std::atomic<int> first = 0, next = 0;
    button_t gone("Create", [&] { gone.set_visible(false); });
    window_t window(
        {.title = "test", .size = {300, 300}},
        column({}, button("First", [&] { ++first; }), column({}, gone, button("Next", [&] { ++next; }))));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.turn_to("test");
        test_windows().thread.send([&] { gone.grab_focus(); });
        desktop.press("space");
        EXPECT_TRUE(eventually([&] {
            bool has_place = false;
            test_windows().thread.send(
                [&] { has_place = !gone.is_visible() && gtk_window_get_focus(GTK_WINDOW(window.gtk())); });
            return has_place;
        }));
        desktop.press("Tab");
        desktop.press("space");
        EXPECT_TRUE(eventually([&] { return first + next == 1; }));
        EXPECT_EQ(next, 1);
    });
}

TEST(image, is_called_by_its_tooltip) {
    test_windows();
    g_object_set(gtk_settings_get_default(), "gtk-modules", "gail", nullptr);
    image_t picture({"padlock", 16});
    picture.set_tooltip("Encrypted");
    EXPECT_STREQ(atk_object_get_name(gtk_widget_get_accessible(picture.gtk())), "Encrypted");
}

TEST(link, is_no_mere_frame_to_screen_readers) {
    test_windows();
    g_object_set(gtk_settings_get_default(), "gtk-modules", "gail", nullptr);
    text_link_t link("Invite", {});
    AtkObject* const spoken = gtk_widget_get_accessible(link.gtk());
    EXPECT_STREQ(atk_object_get_name(spoken), "Invite");
    EXPECT_EQ(atk_object_get_n_accessible_children(spoken), 0);
}

TEST(time_line, takes_the_arrow_keys) {
    test_windows();
    std::atomic<int> percent = 50;
    time_line_t line([&](double place) {
        percent = static_cast<int>(std::lround(place * 100));
        line.set(place, 0);
    });
    line.set(0.5, 0);
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, line));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.turn_to("test");
        test_windows().thread.send([&] { line.grab_focus(); });
        for (const char* const key : {"Right", "Right", "Left"})
            desktop.press(key);
        EXPECT_TRUE(eventually([&] { return percent == 52; }));
    });
}

// In a list, the next line comes to the place of the one that goes. A double click is meant for one of them.
TEST(control, is_not_clicked_by_the_second_half_of_a_double_click) {
    test_windows();
    set_double_click_time(60000); // for a busy machine
    std::atomic<int> clicks = 0;
    button_t first("First"), second("Second");
    column_t lines({.border = 30});
    for (button_t* const line : {&first, &second}) {
        line->on_click([&, line] {
            lines.remove(*line);
            ++clicks;
        });
        lines.add(*line);
    }
    window_t window({.title = "test", .size = {300, 300}}, lines);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.move(desktop.wait_for("First").place.center());
        desktop.run({"xdotool", "click", "--repeat", "2", "--delay", "100", "1"});
        std::this_thread::sleep_for(std::chrono::seconds(1));
        EXPECT_EQ(clicks.load(), 1);
        set_double_click_time(0); // now he means it
        desktop.click("Second");
        EXPECT_TRUE(eventually([&] { return clicks == 2; }));
    });
}

// A menu item opens a dialog whose first button has the focus. The key that chose the item must not press it,
// however long it is held.
TEST(control, ignores_keys_that_went_down_elsewhere) {
    test_windows();
    std::atomic<int> restarts = 0;
    std::atomic<bool> is_done = false;
    dialog_area_t area(filler());
    menu_t menu({{.text = "Restart", .chosen = [&] {
                      auto dialog = std::make_unique<dialog_t>(dialog_style_t{.title = "Really?"});
                      dialog->set_buttons(button("Yes", [&] { ++restarts; }),
                                          button("Done", [&] { is_done = true; }));
                      area.show_dialog(std::move(dialog));
                  }}});
    button_t open("Menu", [&] { menu.show_under(open); });
    window_t window({.title = "test", .size = {600, 300}}, column({}, open, grow(area)));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Menu");
        desktop.wait_for("Restart");
        desktop.press("Down");
        desktop.run({"xset", "r", "on"});
        desktop.hold_key("Return");
        desktop.wait_for("Really?");
        std::this_thread::sleep_for(std::chrono::seconds(1)); // the key repeats after two thirds of a second
        desktop.release_key("Return");
        for (const char* key : {"Return", "Tab", "Return"})
            desktop.press(key);
        EXPECT_TRUE(eventually([&] { return is_done.load(); }));
        EXPECT_EQ(restarts, 1);
    });
}

} // namespace
} // namespace app
