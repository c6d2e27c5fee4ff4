#include "ui/toolkit/popup.h"

#include <gtest/gtest.h>

#include "ui/test_windows.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/choice_box.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/text_area.h"

namespace app {
namespace {

TEST(popup, goes_with_the_focus) {
    test_windows();
    popup_t popup(column({.border = 20}, label("In the popup")));
    button_t open("Open", [&] { popup.show_under(open); });
    entry_t entry;
    window_t window({.title = "test", .size = {300, 300}}, column({}, open, filler(), entry));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        for (int i = 0; i < 2; ++i) {
            desktop.click("Open");
            const rect_t button = desktop.wait_for("Open").place;
            const rect_t text = desktop.wait_for("In the popup").place;
            EXPECT_GT(text.top, button.top);
            wait_for_keys(popup);
            std::this_thread::sleep_for(std::chrono::milliseconds(150)); // a moment's focus is none
            const rect_t place = desktop.wait_for_window("test");
            desktop.click(point_t{place.center().x, place.bottom - 10});
            EXPECT_TRUE(eventually([&] { return !desktop.shows("In the popup"); }));
        }
    });
}

TEST(popup, leaves_a_word_half_written_to_the_input_method) {
    test_windows();
    entry_t entry;
    popup_t popup(column({.border = 20}, entry));
    button_t open("Open", [&] {
        popup.show_under(open);
        entry.grab_focus();
    });
    window_t window({.title = "test", .size = {300, 300}}, column({}, open, filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Open");
        wait_for_keys(popup);
        desktop.type("a");
        desktop.wait_for("a");
        for (const char* key : {"ctrl+shift+u", "3", "Escape", "b"})
            desktop.press(key);
        desktop.wait_for("ab");
        desktop.press("Escape");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("ab"); }));
    });
}

TEST(popup_place, is_beside_the_anchor_and_within_its_monitor) {
    using enum popup_side_t;
    constexpr rect_t monitor = {1000, 100, 2000, 900}; // one of several
    struct row_t {
        rect_t anchor;
        extent_t size;
        popup_side_t side;
        point_t place;
    };
    const row_t rows[] = {
        {{1100, 200, 1150, 220}, {300, 400}, below, {1100, 220}},
        {{1100, 200, 1150, 220}, {300, 400}, right, {1150, 200}},
        {{1900, 200, 1950, 220}, {300, 400}, below, {1700, 220}},   // moved to the left
        {{1900, 700, 1950, 720}, {300, 400}, below, {1700, 300}},   // above
        {{1900, 700, 1950, 720}, {300, 400}, right, {1600, 500}},   // to the left, and moved upwards
        {{1400, 450, 1500, 480}, {300, 700}, below, {1400, 200}},   // over it, as low as it goes
        {{990, 90, 1010, 110}, {2000, 2000}, below, {1000, 100}},   // where there is no room at all
        {{990, 200, 1010, 220}, {300, 400}, below, {1000, 220}},    // partly on the next monitor
        {{1100, 1200, 1150, 1220}, {300, 400}, below, {1100, 500}}, // a row that has scrolled away
    };
    for (const row_t& row : rows)
        EXPECT_EQ(popup_place(monitor, row.anchor, row.size, row.side), row.place)
            << row.anchor.left << " " << row.anchor.top;
}

TEST(popup, stays_on_the_screen) {
    test_windows();
    popup_t popup(row({.size = {test_screen.width - 60, -1}}, filler(), label("In the popup")));
    button_t open("Open", [&] { popup.show_under(open); });
    window_t window({.title = "test", .size = {500, 200}}, row({}, filler(), aligned(0, 0, open)));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Open");
        desktop.wait_for("In the popup");
        std::this_thread::sleep_for(std::chrono::seconds(1)); // for the window manager
        EXPECT_LE(desktop.wait_for("In the popup").place.right,
                  test_screen.scale_rounded(test_dpi() / 96.0).width);
    });
}

// With large letters, a screen has less room than a popup would like.
TEST(popup, scrolls_to_its_end_on_any_screen) {
    test_windows();
    scroll_area_t content(column({}, gap({100, 3000}), label("The end")));
    content.set_size({200, test_screen.height + 100});
    popup_t popup(content);
    button_t open("Open", [&] { popup.show_under(open); });
    window_t window({.title = "test", .size = {300, 200}}, column({}, open, filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Open");
        wait_for_keys(popup);
        rect_t place;
        test_windows().thread.send([&] { place = popup.place(); });
        EXPECT_LE(place.bottom, test_screen.scale_rounded(test_dpi() / 96.0).height);
        EXPECT_GT(place.top, 0); // to click there is the mouse's way out
    });
}

TEST(color_choice, offers_colours) {
    gtk_thread_t& ui = test_windows().thread;
    std::vector<color_t> chosen;
    color_choice_t choice(black, [&](color_t color) { chosen.push_back(color); });
    choice.set_tooltip("Colour");
    window_t window({.title = "test", .size = {300, 300}}, centered(choice));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const rect_t place = desktop.wait_for("Colour").place;
        desktop.click("Colour");
        const point_t last = {place.left + 110, place.bottom + 110};
        EXPECT_TRUE(eventually([&] { return desktop.pixel(last) == "#FFFF00"; }));
        desktop.click(last);
        EXPECT_TRUE(eventually([&] { return desktop.pixel(place.center()) == "#FFFF00"; }));
        ui.send([&] { EXPECT_EQ(chosen, std::vector{rgb(255, 255, 0)}); });
    });
}

TEST(choice_box, tells_what_the_user_chooses_or_writes) {
    gtk_thread_t& ui = test_windows().thread;
    std::string events;
    choice_box_t fixed({"one", "two"}, [&] { events += std::to_string(*fixed.chosen()) + " "; });
    fixed.choose(0);
    choice_box_t editable({"/home", "/tmp"}, nullptr, choice_box_t::kind_t::editable);
    editable.set_text("/");
    editable.on_enter([&] { events += editable.text().c_str(); });
    text_area_t area;
    area.on_enter([&] { events += " " + std::string(area.text().c_str()); });
    window_t window({.title = "test", .size = {300, 200}},
                    column({.spacing = 10, .border = 10}, fixed, editable, area));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("one");
        desktop.click("two");
        desktop.click("/");
        desktop.press("End");
        desktop.type("usr");
        desktop.press("Return");
        ui.send([&] { area.grab_focus(); });
        desktop.press("a");
        desktop.press("ctrl+Return");
        desktop.press("b");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] {
            std::string now;
            ui.send([&] { now = events; });
            return now == "1 /usr a\nb";
        })) << events;
    });
}

TEST(choice_box, has_room_at_the_lower_edge_of_the_screen) {
    test_windows();
    choice_box_t box({"one", "two", "three", "four", "five", "six"});
    box.choose(0);
    window_t window({.title = "test", .size = {300, test_screen.height - 40}},
                    column({}, grow(column({})), box));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("one");
        for (const char* const text : {"two", "three", "four", "five"})
            desktop.wait_for(text);
        desktop.click("six");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("five"); }));
        desktop.click("six");
        desktop.wait_for("one");
        desktop.press("Home");
        desktop.press("Down");
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return desktop.shows("two") && !desktop.shows("one"); }));
    });
}

TEST(choice_box, shows_that_it_has_the_keyboard) {
    test_windows();
    choice_box_t box({"one", "two"});
    window_t window({.title = "test", .size = {300, 200}}, column({.border = 30}, box));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.turn_to("test");
        test_windows().thread.send([&] { box.grab_focus(); });
        EXPECT_TRUE(eventually([&] {
            point_t corner; // the window manager may still move the window
            test_windows().thread.send([&] { corner = box.place().top_left(); });
            return desktop.pixel(corner) == "#5F88CF";
        }));
    });
}

} // namespace
} // namespace app
