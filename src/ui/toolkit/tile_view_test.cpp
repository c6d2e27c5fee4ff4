/*
 * Drives tile views in real windows with keys and clicks, and checks what they select, show, edit
 * and tell screen readers. A test builds its data and views, shows a window, and then mostly works
 * inside use_windows, where calls to the views are sent to the GTK thread. Input takes effect some
 * time after it is sent, so results are awaited with eventually instead of being read at once.
 * Tiles are addressed by index but belong to row keys, and most checks are about that difference:
 * an index changes when others come and go, a key doesn't.
 */
#include "ui/toolkit/tile_view.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <set>

#include "ui/test_windows.h"
#include "ui/toolkit/trial_lists.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

// Ten thousand computers in two groups, which others change meanwhile.
TEST(tile_view, is_used_by_keyboard_and_pointer_while_tiles_come_and_go) {
    test_windows();
    trial_tiles_t page;
    window_t window({.title = "test", .size = {740, 600}}, scroll_area(page));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto on_thread = [&](const std::function<void()>& call) { test_windows().thread.send(call); };
        // Asks again until the text is the expected one. The text is copied on the GTK thread, and
        // the last one seen is kept for the message of a failure.
        const auto expect = [&](const char* state) { // which may be scrolled away
            std::string now;
            EXPECT_TRUE(eventually([&] {
                on_thread([&] { now = page.state().c_str(); });
                return now == state;
            })) << state
                << " isn't " << now;
        };
        desktop.click("Computer 4, favorite");
        expect("1 selected");
        // Far below the ten thousand tiles: a view that also painted what is scrolled away would
        // fail here.
        EXPECT_LT(page.painted, 200u);
        // The range grows from the tile that was clicked, so two steps make three.
        desktop.press("shift+Right");
        desktop.press("shift+Right");
        expect("3 selected");
        // The last row has one tile; the next one down is in the other group.
        for (const char* key : {"Down", "Down", "Down", "Down"})
            desktop.press(key);
        desktop.wait_for("Computer 1");
        // An arrow without shift gives up the range of three and takes just the tile it reaches.
        expect("1 selected");
        desktop.press("shift+Up");
        expect("2 selected"); // in both groups
        desktop.press("Down");
        desktop.press("End");
        desktop.wait_for("Computer 10000"); // the page has followed
        // The whole sequence is repeated, not just the check: on a slow machine the typed text may
        // fall apart into two searches and end elsewhere. Home and the two pages first lead away
        // from the tile, so each attempt has to find it anew.
        EXPECT_TRUE(eventually([&] {        // a pause of a second would begin another search
            for (const char* key : {"Home", "Page_Down", "Page_Down"})
                desktop.press(key);
            desktop.type("computer 500");
            bool is_found = false;
            // Tiles count from 0, so "Computer 500" is tile 499. It is found although the typed
            // text has a small "c".
            on_thread([&] { is_found = page.all.cursor_tile() == 499u; });
            return is_found;
        }));
        const rect_t place = desktop.wait_for("Computer 500").place;

        // Whatever comes before it, it stays where it is, and so does its name half typed.
        desktop.press("F2");
        // Selects the old name in the entry, so that what is typed replaces it.
        desktop.press("ctrl+a");
        desktop.type("Kit");
        on_thread([&] {
            // Each one goes in front of the one before, so key 20008 ends as tile 0 and key 20000
            // as tile 8.
            for (uint32_t i = 0; i < 9; ++i) // three rows
                page.computers.insert(page.computers.begin(), {20000 + i, "Another", i == 0});
            page.show();
        });
        // Goes on in the same entry: had the new tiles ended or restarted the edit, "Kit" and
        // "chen" wouldn't become one name.
        desktop.type("chen");
        // The tile keeps its old name until Return, so it is still found by that.
        EXPECT_TRUE(eventually([&] { return desktop.wait_for("Computer 500").place == place; }));
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return desktop.wait_for("Kitchen").place == place; }));
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("Hall");
        // Drops "Hall", unlike the click elsewhere further down, which keeps "Cellar".
        desktop.press("Escape");
        desktop.wait_for("Kitchen");
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("Cellar");
        desktop.click(place.center() + point_t{0, -200}); // elsewhere: the name is kept
        desktop.wait_for("Cellar");

        desktop.press("Menu");
        desktop.click("Nothing");
        // A star is no selection of its own.
        on_thread([&] { page.all.select(0); });
        const rect_t first = desktop.wait_for("Another").place;
        // The star is hit by its distance from the tile's corner. The tile is already selected, so
        // the count has to stay at one.
        desktop.click(point_t{first.left + 200, first.top + 18});
        desktop.wait_for("Another, favorite");
        expect("1 selected");
        // It can be made narrower, and still shows what it showed.
        desktop.resize_window("test", {300, 500});
        // The window system resizes later than it is asked to, so the new width is awaited before
        // the tile is looked for.
        EXPECT_TRUE(eventually([&] { return desktop.wait_for_window("test").width() == 300; }));
        desktop.wait_for("Another, favorite");
    });
}

// Who clicks twice on the cross of a copy that is done doesn't mean the next one.
TEST(tile_view, leaves_the_next_tile_alone) {
    test_windows();
    // In milliseconds: two clicks count as a double click even if ten seconds pass between them.
    g_object_set(gtk_settings_get_default(), "gtk-double-click-time", 10000, nullptr); // for a busy machine
    std::vector<row_key_t> keys = {1, 2, 3};
    tile_view_t view({.size = {-1, 50}},
                     {.paint = [](cell_painter_t&, const tile_look_t&) {},
                      .name = [&](uint32_t tile) { return string_format("tile %u", keys[tile]); },
                      .button_at = [](uint32_t, point_t) { return only_button(true); }});
    view.on_button([&](uint32_t tile, point_t) {
        // The key has to go before show() is called, since names are looked up in this list by
        // index. Then "tile 2" moves to where "tile 1" was, right under the pointer, and the
        // second click lands on it.
        keys.erase(keys.begin() + tile);
        view.show(keys);
    });
    view.show(keys);
    window_t window({.title = "test", .size = {300, 200}}, scroll_area(view));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.move(desktop.wait_for("tile 1").place.center());
        // One process sends both clicks, 50 ms apart, so that starting a second one can't delay
        // the other click.
        desktop.run({"xdotool", "click", "--repeat", "2", "--delay", "50", "1"});
        EXPECT_TRUE(eventually([&] { return !desktop.shows("tile 1"); }));
        // There is nothing to wait for when something must not happen. The second gives a wrong
        // removal time to show.
        std::this_thread::sleep_for(std::chrono::seconds(1));
        EXPECT_TRUE(desktop.shows("tile 2"));
    });
}

TEST(tile_view, shows_where_the_tab_key_has_led) {
    gtk_thread_t& ui = test_windows().thread;
    // Declared before the views that point to it, so it is destroyed after them.
    tile_selection_t selection;
    const auto source = [](const char* name) {
        // The name is captured by value, because the source is used after this call has returned.
        return tile_source_t{.paint = [](cell_painter_t&, const tile_look_t&) {},
                             .name = [name](uint32_t) { return string_t(name); }};
    };
    // A tile is 150 high and the window 100, so the next view begins below what can be seen. It
    // has to be scrolled there when Tab moves the focus.
    tile_view_t first({.size = {-1, 150}}, source("first"), &selection);
    tile_view_t next({.size = {-1, 150}}, source("next"), &selection);
    first.show({1});
    next.show({2});
    window_t window({.title = "test", .size = {300, 100}}, scroll_area(column({}, first, next)));
    window.show();
    first.select(0);
    first.grab_focus();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("first");
        desktop.press("Tab");
        desktop.wait_for("next");
        // Nothing has selected a tile in this view, yet the focus has given it a cursor, on its
        // first one.
        ui.send([&] { EXPECT_EQ(next.cursor_tile(), 0u); });
    });
}

// Russian has other letters on the keys.
TEST(tile_view, selects_all_with_any_layout) {
    gtk_thread_t& ui = test_windows().thread;
    tile_view_t view({.size = {-1, 50}},
                     {.paint = [](cell_painter_t&, const tile_look_t&) {},
                      .name = [](uint32_t tile) { return string_format("tile %u", tile); }});
    view.show({1, 2, 3});
    window_t window({.title = "test", .size = {300, 200}}, scroll_area(view));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        // Gives the view the focus and selects one tile, so three can only come from the key.
        desktop.click("tile 1");
        desktop.run({"setxkbmap", "ru,us"});
        desktop.press("ctrl+Cyrillic_ef"); // the key of "a"
        EXPECT_TRUE(eventually([&] {
            size_t count = 0;
            ui.send([&] { count = view.selected().size(); });
            return count == 3;
        }));
        // The layout belongs to the display, not to this window, and would stay for whatever types
        // there next. A failed EXPECT_TRUE above doesn't keep the test from getting here.
        desktop.run({"setxkbmap", "us"});
    });
}

// As a screen reader gets it.
TEST(tile_view, is_told_to_screen_readers) {
    gtk_thread_t& ui = test_windows().thread;
    // The module provides the accessible objects of GTK's widgets, so it is asked for before the
    // page is built.
    g_object_set(gtk_settings_get_default(), "gtk-modules", "gail", nullptr);
    trial_tiles_t page(5);
    window_t window({.title = "test", .size = {740, 600}}, scroll_area(page));
    window.show();
    ui.show_changes();
    // This one is borrowed, so it isn't released. Those from atk_object_ref_accessible_child() are
    // owned and need g_object_unref().
    AtkObject* const list = gtk_widget_get_accessible(page.all.gtk());
    const auto tell = [&](int tile) {
        AtkObject* const object = atk_object_ref_accessible_child(list, tile);
        AtkStateSet* const states = atk_object_ref_state_set(object);
        // Copied, as the name belongs to the object that is released below.
        std::string result = atk_object_get_name(object);
        if (atk_state_set_contains_state(states, ATK_STATE_SELECTED))
            result += " selected";
        EXPECT_EQ(atk_object_get_index_in_parent(object), tile);
        EXPECT_EQ(atk_object_get_parent(object), list);
        g_object_unref(states);
        g_object_unref(object);
        return result;
    };
    EXPECT_EQ(atk_object_get_n_accessible_children(list), 5);
    page.all.select(3);
    EXPECT_EQ(tell(3), "Computer 4, favorite selected");
    // Held through the changes below, to see that it follows its computer and not its index.
    AtkObject* const known = atk_object_ref_accessible_child(list, 3);
    // Computer 4 moves from index 3 to 2, so it is the one that is renamed next, and it is still
    // selected.
    page.computers.erase(page.computers.begin());
    page.computers[2].name = "Kitchen";
    page.show();
    EXPECT_EQ(tell(2), "Kitchen, favorite selected");
    EXPECT_STREQ(atk_object_get_name(known), "Kitchen, favorite");
    // Adds to the selection instead of replacing it, hence the count of two.
    EXPECT_TRUE(atk_selection_add_selection(ATK_SELECTION(list), 0));
    EXPECT_EQ(tell(0), "Computer 2 selected");
    EXPECT_EQ(atk_selection_get_selection_count(ATK_SELECTION(list)), 2);
    page.computers.clear();
    page.show();
    // The reference keeps the object alive after its tile is gone; it then has an empty name.
    EXPECT_STREQ(atk_object_get_name(known), "");
    g_object_unref(known);
}

// Tiles come, go, move, are selected and edited at random, in two views with one selection.
TEST(tile_view, keeps_what_is_selected_through_random_changes) {
    gtk_thread_t& ui = test_windows().thread;
    // A fixed seed repeats the same changes in each run, so a failure can be found again by its
    // round.
    std::mt19937 random(3);
    // The view is declared last and so destroyed first, while the keys that its callbacks read
    // still exist.
    struct half_t {
        std::vector<row_key_t> keys;
        std::unique_ptr<tile_view_t> view;
    };
    tile_selection_t selection;
    half_t halves[2];
    column_t page({.spacing = 10});
    for (half_t& half : halves) {
        const auto name = [&half](uint32_t tile) {
            // With at(), a view that asks for a tile beyond the current keys causes an exception
            // instead of reading past the end.
            return string_format("%u", static_cast<uint32_t>(half.keys.at(tile)));
        };
        half.view = std::make_unique<tile_view_t>(
            tile_style_t{.size = {50, 30}},
            tile_source_t{
                .paint = [name](cell_painter_t& to,
                                const tile_look_t& look) { to.write(name(look.tile), rect_t(to.size())); },
                .name = name},
            &selection);
        // A later change may end an edit. The tile it then reports has to be one of the current
        // keys.
        half.view->on_edit([&half](uint32_t tile, const string_t&) { EXPECT_LT(tile, half.keys.size()); });
        page.add(*half.view);
    }
    window_t window({.title = "test", .size = {220, 300}}, scroll_area(page));
    window.show();
    // What should be selected in both views together, by key. Keys are counted up through "last"
    // and not used twice, so a new tile can't be taken for one that was removed.
    std::set<row_key_t> marked;
    row_key_t last = 0;
    for (int round = 0; round < 3000; ++round) {
        half_t& half = halves[random() % 2];
        std::vector<row_key_t>& keys = half.keys;
        for (uint32_t i = random() % 5; i; --i)
            keys.insert(keys.begin() + random() % (keys.size() + 1), ++last);
        // Stops at an empty list, where the remainder by its size would divide by zero.
        for (uint32_t i = random() % 5; i && !keys.empty(); --i)
            keys.erase(keys.begin() + random() % keys.size());
        if (random() % 8 == 0)
            std::ranges::shuffle(keys, random);
        if (random() % 50 == 0)
            keys.clear();
        half.view->show(keys);

        std::set<row_key_t> there;
        std::set<row_key_t> now;
        for (const half_t& each : halves) {
            there.insert(each.keys.begin(), each.keys.end());
            for (const uint32_t tile : each.view->selected())
                now.insert(each.keys.at(tile));
        }
        // A removed key is no longer selected: if 7 is marked and erased, nothing may be. Moving
        // it changes nothing.
        std::erase_if(marked, [&](row_key_t key) { return !there.contains(key); });
        ASSERT_EQ(now, marked) << round;
        if (!keys.empty() && random() % 3 == 0) {
            const uint32_t tile = static_cast<uint32_t>(random() % keys.size());
            random() % 2 ? half.view->edit(tile) : half.view->select(tile);
            // Editing selects, too. Either way the one tile replaces the whole selection, also
            // that of the other view.
            marked = {keys[tile]};
        }
        // In the other rounds the changes pile up before the window gets to show them.
        if (random() % 4 == 0)
            ui.show_changes();
    }
    halves[0].view.reset(); // the selection goes on without it
    selection.clear();
}

} // namespace
} // namespace app
