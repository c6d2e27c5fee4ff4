#include "ui/toolkit/menu.h"

#include <gtest/gtest.h>

#include "base/text/format.h"
#include "ui/test_windows.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(menu, does_what_its_table_says) {
    gtk_thread_t& ui = test_windows().thread;
    std::string events;
    bool has_sound = true;
    int quality = 0;
    const auto choice = [&](const char* text, int value) -> menu_item_t {
        return {.text = text,
                .chosen = [&quality, value] { quality = value; },
                .is_on = [&quality, value] { return quality == value; }};
    };
    std::optional<menu_t> menu;
    menu.emplace(std::vector<menu_item_t>{
        {.text = "Lock", .drawing = {"check"}, .chosen = [&] { events += "lock "; }},
        {.text = "Never", .chosen = [&] { events += "never "; }, .is_enabled = [] { return false; }},
        {.text = "Hidden", .is_visible = [] { return false; }},
        {},
        {.text = "Sound", .is_on = [&] { return has_sound; }, .turn = [&](bool on) { has_sound = on; }},
        choice("Best", 0),
        choice("Fast", 1),
        {.text = "Key", .key = [&](bool is_down) { events += is_down ? "down " : "up "; }},
        {.text = "Delete the menu", .chosen = [&] { menu.reset(); }},
    });
    button_t open("Menu", [&] { menu->show_under(open); });
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, open));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto choose = [&](const char* item) {
            desktop.click("Menu");
            desktop.click(item);
            EXPECT_TRUE(eventually([&] { return !desktop.shows(item); })) << item;
        };
        choose("Lock");
        choose("Sound");
        choose("Fast");
        choose("Key");
        desktop.click("Menu");
        desktop.wait_for("Lock");
        EXPECT_FALSE(desktop.shows("Hidden"));
        desktop.click("Never"); // the menu stays
        EXPECT_TRUE(desktop.shows("Lock"));
        // The pointer leaves while the key is down.
        const point_t key = desktop.wait_for("Key").place.center();
        desktop.move(key);
        desktop.hold();
        desktop.move({5, 5});
        desktop.release();
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Key"); }));
        choose("Delete the menu");
        ui.send([&] {
            EXPECT_EQ(events, "lock down up down up ");
            EXPECT_FALSE(has_sound);
            EXPECT_EQ(quality, 1);
            EXPECT_FALSE(menu);
        });
    });
}

TEST(menu, has_room_at_the_lower_edge_of_the_screen) {
    test_windows();
    uint32_t chosen = 0;
    std::vector<menu_item_t> items;
    for (uint32_t i = 0; i < 8; ++i)
        items.push_back({.text = string_format("Item %u", i), .chosen = [&] { ++chosen; }});
    menu_t menu(std::move(items));
    button_t open("Menu", [&] { menu.show_under(open); });
    window_t window({.title = "test", .size = {300, test_screen.height - 40}},
                    column({}, grow(column({})), open));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        for (const char* const item : {"Item 0", "Item 7"}) {
            desktop.click("Menu");
            desktop.click(item);
        }
        EXPECT_TRUE(eventually([&] { return chosen == 2; }));
    });
}

TEST(menu, has_room_in_the_middle_of_the_screen) {
    test_windows();
    uint32_t chosen = 0;
    std::vector<menu_item_t> items;
    for (uint32_t i = 0; i < 20; ++i)
        items.push_back({.text = string_format("Item %u", i), .chosen = [&] { ++chosen; }});
    menu_t menu(std::move(items));
    button_t open("Menu", [&] { menu.show_under(open); });
    window_t window({.title = "test", .size = {300, test_screen.height - 40}},
                    column({}, filler(), open, filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        for (const char* const item : {"Item 0", "Item 19"}) {
            desktop.click("Menu");
            desktop.click(item);
            EXPECT_TRUE(eventually([&] { return !desktop.shows(item); }));
        }
        EXPECT_TRUE(eventually([&] { return chosen == 2; }));
    });
}

TEST(menu, is_covered_by_no_tooltip_of_its_button) {
    test_windows();
    menu_t menu({{.text = "First"}});
    button_t open("Menu", [&] { menu.show_under(open); });
    open.set_tooltip("Actions");
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, open));
    window.show();
    const auto has_tooltip = [] {
        bool found = false;
        test_windows().thread.send([&] {
            GList* const windows = gtk_window_list_toplevels();
            for (const GList* each = windows; each; each = each->next)
                found |= gtk_widget_get_mapped(GTK_WIDGET(each->data)) &&
                         gtk_window_get_type_hint(GTK_WINDOW(each->data)) == GDK_WINDOW_TYPE_HINT_TOOLTIP;
            g_list_free(windows);
        });
        return found;
    };
    use_windows([&](test_desktop_t& desktop) {
        const point_t button = desktop.wait_for("Menu").place.center();
        desktop.click(button);
        desktop.wait_for("First");
        desktop.move(button + point_t{3, 0});
        std::this_thread::sleep_for(std::chrono::seconds(1)); // GTK waits for half of one
        EXPECT_FALSE(has_tooltip());
        desktop.press("Escape");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("First"); }));
        desktop.move(button);
        EXPECT_TRUE(eventually([&] { return has_tooltip(); }));
    });
}

TEST(menu, does_nothing_that_has_become_impossible) {
    gtk_thread_t& ui = test_windows().thread;
    bool has_session = true;
    std::string events;
    menu_t menu({{.text = "Switch sides",
                  .chosen = [&] { events += "switch "; },
                  .is_visible = [&] { return has_session; }},
                 {.text = "Help", .chosen = [&] { events += "help "; }}});
    button_t open("Menu", [&] { menu.show_under(open); });
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, open));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        for (const char* item : {"Switch sides", "Help"}) {
            ui.send([&] { has_session = true; });
            desktop.click("Menu");
            desktop.wait_for(item);
            ui.send([&] { has_session = false; }); // it ends
            desktop.click(item);
            EXPECT_TRUE(eventually([&] { return !desktop.shows(item); }));
        }
    });
    EXPECT_EQ(events, "help ");
}

TEST(menu, fits_on_the_screen_with_any_name_from_others) {
    test_windows();
    std::string shown;
    for (int i = 0; i < 198; ++i)
        shown += "\uFFFD";
    menu_t menu(
        std::vector<menu_item_t>{{.text = string_t(198, '\xfd')}}); // which begins six bytes, says GLib
    button_t open("Menu", [&] { menu.show_under(open); });
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, open));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Menu");
        EXPECT_LT(desktop.wait_for(shown.c_str()).place.width(), test_screen.width);
        desktop.press("Escape");
    });
}

} // namespace
} // namespace app
