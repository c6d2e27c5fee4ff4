/*
 * Works real windows by keys and clicks and checks what the widgets then hold, show and tell a
 * screen reader. A test builds its widgets, shows the window and hands use_windows() a function
 * that plays the person at the desktop. Input takes effect some time after it is sent, so results
 * are polled with eventually(), and widgets are touched meanwhile through the UI thread. The tests
 * cover whole pages first, then input methods, entries, scrolling, dialogs, menus and popups.
 */
#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include "ui/test_cut_texts.h"
#include "ui/test_spoken.h"
#include "ui/toolkit/clipboard.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/field_popup.h"
#include "ui/toolkit/menu.h"
#include "ui/toolkit/trial_settings.h"

// What every page of settings relies on.
namespace app {
namespace {

TEST(settings_page, is_used_by_keyboard_alone) {
    test_windows();
    trial_settings_t page;
    std::string events;
    page.help.on_click([&] { events += "help "; });
    page.save.on_click([&] { events += "save "; });
    window_t window({.title = "test", .size = {500, 250}}, scroll_area(page));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        // Kept for the end, when the button reached last must lie within it.
        const rect_t place = desktop.wait_for_window("test");
        const auto press = [&](std::initializer_list<const char*> keys) {
            for (const char* key : keys)
                desktop.press(key);
        };
        desktop.wait_for("Connections");
        // No click comes first: the page has to open with the focus in the name field.
        desktop.type("Kitchen");
        // Ctrl+A marks what the field holds, so that the typing replaces it instead of adding to
        // it.
        press({"Tab", "ctrl+a"});
        desktop.type("99999"); // becomes the limit
        press({"Tab", "Down", "Tab", "ctrl+a"});
        desktop.type("/srv");
        press({"Tab", "Tab"}); // over the arrow of the box
        desktop.type("Hi");
        press({"ctrl+Tab", "space"}); // a plain one belongs to the text
        const auto has_focus = [&](bool is_so) {
            return eventually([&] {
                return asked([&] { return window.has_focus() ? "yes" : "no"; }) == (is_so ? "yes" : "no");
            });
        };
        // The colours open in a window of their own. The test waits until that has the focus, and
        // later until it has given it back, or the next keys would go to the wrong one.
        EXPECT_TRUE(has_focus(false)); // but the colours do
        press({"Tab", "Return"});
        EXPECT_TRUE(has_focus(true));
        press({"Tab"});
        desktop.type("secret");
        // In turn: the check box is switched on, the first radio button passed and the second
        // chosen, the button to forget passwords passed, then the link and "Save" are pressed with
        // Return. So the events are "help save " and nothing else.
        press({"Tab", "space", "Tab", "Tab", "space", "Tab", "Tab", "Return", "Tab", "Return"});
        EXPECT_TRUE(eventually([&] { return asked([&] { return events; }) == "help save "; })) << events;
        // The page has followed the focus.
        const rect_t save = desktop.wait_for("Save").place;
        EXPECT_TRUE(place.contains_rect(save)) << save.top << " to " << save.bottom;
        // A button cut down to a thin strip would lie within the window, too.
        EXPECT_GT(save.height(), 10);
    });
    EXPECT_EQ(page.name.text(), "Kitchen");
    // 99999 was typed; the field stops at 65535, the highest number a port can have.
    EXPECT_EQ(page.port.value(), 65535);
    EXPECT_EQ(page.language.chosen(), 0u);
    EXPECT_EQ(page.folder.text(), "/srv");
    EXPECT_EQ(page.greeting.text(), "Hi");
    EXPECT_EQ(page.frame.color(), color_t::grey(128, 255));
    EXPECT_EQ(page.password.text(), "secret");
    EXPECT_TRUE(page.start.is_on());
    EXPECT_TRUE(page.fast.is_on());
}

TEST(settings_page, is_told_to_screen_readers) {
    test_windows();
    // GTK 2 gives its widgets full accessible objects only through the gail module, so this comes
    // before the page is made.
    g_object_set(gtk_settings_get_default(), "gtk-modules", "gail", nullptr);
    trial_settings_t page;
    int clicks = 0;
    page.forget.on_click([&] { ++clicks; });
    window_t window({.title = "test"}, page);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Connections");
        test_windows().thread.send([&] {
            AtkObject* const check = gtk_widget_get_accessible(page.start.gtk());
            std::string heard;
            // The plus turns the lambda into a plain function pointer, which G_CALLBACK needs. The
            // string to write to arrives as the signal's user data.
            const auto hear = +[](AtkObject* /*object*/, gchar* state, gboolean on, std::string* to) {
                *to += std::string(state) + (on ? " on " : " off ");
            };
            g_signal_connect(check, "state-change", G_CALLBACK(hear), &heard);
            page.start.set_on(true);
            // Read at once, without polling: the signal comes while set_on() runs.
            EXPECT_EQ(heard, "checked on ");
            // The string ends with this block, but the check box lives on and mustn't write to it
            // any more.
            g_signal_handlers_disconnect_by_data(check, &heard);

            std::string lines;
            for (const std::string& line : spoken(window.gtk()))
                lines += line + "\n";
            // A line has the role, then the widget's own name in quotes, the label that stands for
            // it, and its state, as far as there are any. The order is that of the page, so a
            // widget added or moved there changes this list.
            EXPECT_EQ(lines,
                      "text 'As others see it' for Name\n"
                      "spin button for Network port\n"
                      "combo box for Language\n"
                      "combo box for Folder\n"
                      "text\n"
                      "text for Greeting\n"
                      "push button ''\n"
                      "text for Password\n"
                      "check box 'Start with the desktop' checked\n"
                      "radio button 'Best quality' checked\n"
                      "radio button 'Best speed'\n"
                      "push button 'Forget all passwords'\n"
                      "link 'What is this?'\n"
                      "push button 'Save'\n"
                      "push button 'Cancel'\n");
            AtkAction* const action = ATK_ACTION(gtk_widget_get_accessible(page.forget.gtk()));
            EXPECT_EQ(atk_action_get_n_actions(action), 1);
            EXPECT_TRUE(atk_action_do_action(action, 0));
            page.forget.set_enabled(false);
            // A disabled button must refuse the action. Were it carried out all the same, the
            // count below would go to 2.
            EXPECT_FALSE(atk_action_do_action(action, 0));
            page.forget.set_enabled(true);
        });
        // Polled, since the click may run only after atk_action_do_action() has returned.
        EXPECT_TRUE(eventually([&] { return asked([&] { return std::to_string(clicks); }) == "1"; }));
    });
}

// Blanks and tabs are never wrapped. Somebody's cat may sit on the keys, or a caller send them.
TEST(text_area, stays_as_wide_as_it_is) {
    gtk_thread_t& ui = test_windows().thread;
    text_area_t area;
    // Set before the window is shown, so the tabs already have their say in its first width; the
    // blanks typed later test the same for a window in use.
    area.set_text(std::string(100, '\t'));
    window_t window({.title = "test", .size = {300, 200}}, area);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(desktop.wait_for_window("test").center());
        for (int i = 0; i < 10; ++i)
            desktop.type("          ");
        EXPECT_TRUE(eventually([&] {
            size_t size = 0;
            ui.send([&] { size = area.text().length(); });
            // 100 tabs and 10 times 10 blanks. Only when all have arrived does the width mean
            // anything.
            return size == 200;
        }));
        // It starts at 300. Growing along with a line of 200 characters would take it far beyond
        // 400.
        EXPECT_LT(desktop.wait_for_window("test").width(), 400);
    });
}

// What has the character 41 in hexadecimal is typed so by the simplest input method. Its Return ends the
// character, and nothing else.
TEST(settings_page, leaves_return_to_an_input_method) {
    test_windows();
    // A handler adds a line for each Return that reaches it. If the one that ends the character
    // got through, a line with "xA" would stand before the one with "xAy".
    std::string events;
    entry_t entry({}, [&] { events += "entry " + std::string(entry.text().c_str()) + "\n"; });
    choice_box_t box({"one"}, nullptr, choice_box_t::kind_t::editable);
    box.on_enter([&] { events += "box " + std::string(box.text().c_str()) + "\n"; });
    text_area_t area;
    area.on_enter([&] { events += "area " + std::string(area.text().c_str()) + "\n"; });
    window_t window({.title = "test", .size = {300, 250}}, column({.spacing = 10}, entry, box, area));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("test");
        for (widget_t* const field : std::initializer_list<widget_t*>{&entry, &box, &area}) {
            test_windows().thread.send([&] { field->grab_focus(); });
            // Typed are x, then 4 and 1 as the code of "A", ended by the first Return, then y.
            // Only the second Return is meant for the field.
            for (const char* key : {"x", "ctrl+shift+u", "4", "1", "Return", "y", "Return"})
                desktop.press(key);
        }
        const std::string expected = "entry xAy\nbox xAy\narea xAy\n";
        EXPECT_TRUE(eventually([&] { return asked([&] { return events; }) == expected; })) << events;

        // Nor does a click elsewhere take away what is still being composed.
        desktop.press("ctrl+shift+u");
        desktop.press("4");
        EXPECT_TRUE(eventually([&] {
            return asked([&] {
                       // The focus is still in the last field, which holds "xAy". The unfinished
                       // "u4" has to become text as it stands, and not be lost.
                       area.finish_input();
                       return std::string(area.text().c_str());
                   }) == "xAyu4";
        }));
    });
}

// Nor does a click on a button, or the way to another field, leave that behind.
TEST(settings_page, takes_what_an_input_method_still_holds) {
    gtk_thread_t& ui = test_windows().thread;
    entry_t entry;
    text_area_t area;
    std::string events;
    button_t ok("OK", [&] { events += std::string(entry.text().c_str()) + "/" + area.text().c_str() + " "; });
    entry_t stored;
    // Adds the text at the moment the focus leaves, as a page would that stores a field then. What
    // was being composed must be in the text by that time.
    stored.on_focus([&](bool has_it) { events += has_it ? "" : stored.text().c_str(); });
    window_t window({.title = "test", .size = {300, 300}}, column({.spacing = 10}, entry, area, stored, ok));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("test");
        for (widget_t* const field : std::initializer_list<widget_t*>{&entry, &area, &stored}) {
            ui.send([&] { field->grab_focus(); });
            desktop.press("ctrl+shift+u");
            desktop.press("4");
            // The last field is left by moving the focus instead of by a click.
            if (field != &stored)
                desktop.click("OK");
        }
        ui.send([&] { entry.grab_focus(); });
        // The first click finds "u4" in the entry and nothing in the area, the second finds it in
        // both. The last "u4" is what the third field held when it lost the focus.
        EXPECT_TRUE(eventually([&] { return asked([&] { return events; }) == "u4/ u4/u4 u4"; })) << events;
    });
}

TEST(settings_page, keeps_a_text_whose_replacement_is_refused) {
    gtk_thread_t& ui = test_windows().thread;
    entry_t entry;
    // Digits only, and at least one: an empty text is refused as well, which matters when the
    // whole of it is replaced.
    entry.accept_only([](const string_t& text) {
        return !text.is_empty() && text.view().find_first_not_of("0123456789") == char_view_t::npos;
    });
    entry.set_text("123");
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, entry));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto becomes = [&](const char* text) {
            EXPECT_TRUE(eventually([&] { return desktop.shows(text); })) << text;
        };
        becomes("123");
        ui.send([] { copy_text("letters"); });
        // Neither the pasted letters nor the x may take away the marked "123". The 4 at the end
        // shows that the field still accepts what is valid.
        for (const char* key : {"ctrl+a", "ctrl+v", "ctrl+a", "x", "End", "4"})
            desktop.press(key);
        becomes("1234");
        // The same with a part: "12" is marked and the x refused, so the 5 is put before an
        // unchanged "1234".
        for (const char* key : {"Home", "shift+Right", "shift+Right", "x", "Home", "5"})
            desktop.press(key);
        becomes("51234");
        ui.send([] { copy_text("678"); });
        for (const char* key : {"ctrl+a", "ctrl+v"}) // though nothing in between isn't valid
            desktop.press(key);
        becomes("678");
    });
}

TEST(settings_page, scrolls_by_the_wheel_over_a_choice_or_a_number) {
    test_windows();
    choice_box_t box({"one", "two", "three"});
    box.choose(1);
    // Both start in the middle of their range, so that a step of the wheel in either direction
    // would show.
    number_entry_t number({.most = 9});
    number.set_value(5);
    window_t window({.title = "test", .size = {300, 120}},
                    scroll_area(column({}, box, number, gap({-1, 600}))));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        for (const char* text : {"two", "5"}) {
            const rect_t before = desktop.wait_for(text).place;
            // Buttons 5 and 4 are how X11 reports the wheel: down and up.
            desktop.click(text, 5);
            EXPECT_TRUE(eventually([&] {
                const auto now = desktop.find(text);
                // The text has moved, or has left the window altogether.
                return !now || now->place != before;
            })) << text;
            EXPECT_EQ(asked([&] { return box.text().c_str() + std::to_string(number.value()); }), "two5");
            // Scrolls back for the next round. It aims at the old place, since the text itself may
            // be out of sight.
            desktop.click(point_t{before.left, before.top + 10}, 4);
        }
    });
    EXPECT_EQ(box.chosen(), 1u);
    EXPECT_EQ(number.value(), 5);
}

TEST(settings_page, has_room_for_a_picture_in_an_entry) {
    test_windows();
    entry_t entry;
    entry.set_text("alice@kl");
    const std::vector<uint8_t> red(20 * 20 * 4, 255);
    // A row of 20 pixels with 4 bytes each has 80 bytes. The name is what the desktop finds the
    // picture by.
    entry.set_picture(picture_t({20, 20}, red.data(), 80), "Alice");
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, entry));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const rect_t picture = desktop.wait_for("Alice").place;
        const rect_t text = desktop.wait_for("alice@kl").place;
        // The text has to begin where the picture ends, or later, and not run beneath it.
        EXPECT_LE(picture.right, text.left);
        EXPECT_GE(picture.width(), 20);
    });
}

TEST(message_dialog, is_closed_by_escape) {
    test_windows();
    dialog_area_t area(label("Behind"));
    button_t tell("Tell", [&] { area.show_dialog(message_dialog({.title = "Done"}, "All is well.")); });
    window_t window({.title = "test", .size = {600, 300}}, column({}, tell, grow(area)));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Tell");
        desktop.wait_for("All is well.");
        // No button is clicked: the key alone has to bring back what the area held before.
        desktop.press("Escape");
        desktop.wait_for("Behind");
    });
}

TEST(message_dialog, gives_the_keys_back) {
    test_windows();
    // The field in use is the second one. A dialog that simply gave the focus to the first would
    // get "more" typed there.
    entry_t first, entry;
    dialog_area_t area(column({}, first, entry));
    entry.on_enter([&] { area.show_dialog(message_dialog({.title = "Done"}, "All is well.")); });
    window_t window({.title = "test", .size = {600, 300}}, area);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("test");
        test_windows().thread.send([&] { entry.grab_focus(); });
        desktop.press("Return");
        desktop.wait_for("All is well.");
        // This one belongs to the dialog. If it reached the entry too, its handler would open the
        // dialog again.
        desktop.press("Return");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("All is well."); }));
        // The focus isn't set again by the test: the dialog has to return it as it closes.
        desktop.type("more");
        EXPECT_TRUE(
            eventually([&] { return asked([&] { return std::string(entry.text().c_str()); }) == "more"; }));
    });
}

TEST(message_dialog, keeps_its_buttons_on_a_low_screen) {
    test_windows();
    string_t text;
    // Far more lines than the window has room for, so the dialog can't simply be as high as its
    // text.
    for (uint32_t line = 1; line <= 80; ++line)
        text.append_separated(string_format("Line %u", line), "\n");
    dialog_area_t area(label("Behind"));
    window_t window({.title = "test", .size = {600, 300}}, area);
    window.show();
    const int32_t desktop_height = gdk_screen_height();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Behind"); // the window manager moves no window up that it is just placing
        test_windows().thread.send([&] { area.show_dialog(message_dialog({.title = "Done"}, text)); });
        const auto is_whole = [&] {
            const auto ok = desktop.find("OK"), title = desktop.find("Done");
            // The title at the top and the button at the bottom must both be on the screen; what
            // lies between them may scroll.
            return ok && title && title->place.top >= 0 && ok->place.bottom <= desktop_height;
        };
        EXPECT_TRUE(eventually(is_whole));
        // With SHEET set to a folder, a picture of the result is left there for people to look at.
        // Without it, nothing is written.
        if (const char* const folder = std::getenv("SHEET"))
            desktop.save_screenshot(std::string(folder) + "/low.png");
        desktop.click("OK");
        desktop.wait_for("Behind");
    });
}

TEST(menu, is_seen_over_a_white_window) {
    test_windows();
    menu_t menu({{.text = "Lock"}, {.text = "Restart"}});
    // The button is named in its own handler, which is fine because that runs only at a click,
    // when the button has long been made.
    button_t open("Menu", [&] { menu.show_under(open); });
    window_t window({.title = "test", .size = {400, 300}},
                    column({.panel = {.background = white}}, aligned(0, 0, open), filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Menu");
        const rect_t item = desktop.wait_for("Restart").place;
        const auto has_edge = [&] {
            // Goes down up to 20 pixels from the last item's text. Some pixel must not be white
            // there, such as one of the menu's border, or the menu would melt into the window.
            for (int32_t y = item.bottom; y < item.bottom + 20; ++y) {
                if (desktop.pixel({item.center().x, y}) != "#FFFFFF")
                    return true;
            }
            return false;
        };
        EXPECT_TRUE(eventually(has_edge));
        if (const char* const folder = std::getenv("SHEET"))
            desktop.save_screenshot(std::string(folder) + "/menu.png");
        desktop.press("Escape");
    });
}

TEST(field_popup, leaves_the_focus_in_the_field) {
    test_windows();
    entry_t entry;
    std::string events;
    field_popup_t suggestions(column({},
                                     link_area(label("alice@kl"), [&] { entry.set_text("alice@kl"); }),
                                     link_area(label("bob@kl"), [&] { entry.set_text("bob@kl"); })));
    // Every change opens the list, also the one that a chosen suggestion makes itself.
    entry.on_change([&] { suggestions.show_under(entry); });
    entry.on_focus([&](bool has_it) { events += has_it ? "in " : "out "; });
    entry.on_step([&](int32_t step) { events += step > 0 ? "down " : "up "; });
    entry_t other;
    window_t window({.title = "test", .size = {300, 300}}, column({.spacing = 10}, entry, filler(), other));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("test");
        desktop.type("a");
        desktop.click("bob@kl");
        EXPECT_TRUE(
            eventually([&] { return asked([&] { return std::string(entry.text().c_str()); }) == "bob@kl"; }));
        desktop.press("Down");
        desktop.press("Up");
        // After set_text(), the cursor may stand anywhere. From the end, the "!" gives "bob@kl!".
        desktop.press("End");
        desktop.type("!"); // the field still has the focus
        EXPECT_TRUE(eventually([&] { return desktop.shows("bob@kl!"); }));
        EXPECT_TRUE(desktop.shows("alice@kl"));
        // There is no "out ": neither the popup nor the click in it took the focus, and the arrow
        // keys came to the field as steps.
        EXPECT_EQ(asked([&] { return events; }), "in down up ");
        desktop.press("Tab");
        // Once the focus goes to the other field, the list has to close by itself.
        EXPECT_TRUE(eventually([&] { return !desktop.shows("alice@kl"); }));
    });
}

TEST(field_popup, is_as_high_as_what_it_holds_now) {
    test_windows();
    entry_t entry;
    column_t rows;
    field_popup_t suggestions(rows);
    entry.on_change([&] {
        rows.clear();
        // The number typed is the number of rows. An empty text, as there may be while it is
        // replaced, counts as 0.
        for (int i = std::atoi(entry.text().c_str()); i > 0; --i)
            rows.add(label("A suggestion"));
        suggestions.show_under(entry);
    });
    window_t window({.title = "test", .size = {300, 300}}, column({}, entry, filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("test");
        const auto height_of = [&](const char* rows_wanted) {
            // Marks the old number, so that the new one replaces it: "9", and not "19".
            desktop.press("ctrl+a");
            desktop.type(rows_wanted);
            desktop.wait_for("A suggestion");
            int32_t height = 0;
            test_windows().thread.send([&] {
                gdk_window_process_all_updates();
                height = suggestions.place().height();
            });
            return height;
        };
        const int32_t one = height_of("1");
        // Exact multiples, first growing from 1 to 9 and then shrinking to 2: no height may be
        // left over from the time before.
        EXPECT_EQ(height_of("9"), 9 * one);
        EXPECT_EQ(height_of("2"), 2 * one);
    });
}

// Nothing is cut, whatever the language and the screen: run it with DPI=192, too.
TEST(settings_page, has_room_for_longer_texts) {
    test_windows();
    trial_settings_t page(true);
    window_t window({.title = "test", .size = {400, -1}}, page);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("test");
        // Polled until the list of cut texts is empty; what still stands in it is printed if that
        // never happens.
        EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << cut_texts();
        test_windows().thread.send([&] {
            // Fields and buttons that may stand in one line must be as high as the name field. At
            // 96 dpi this holds exactly; at others, rounding the scaled lengths may make a
            // difference of one pixel.
            for (const widget_t* const beside :
                 std::initializer_list<const widget_t*>{&page.port, &page.language, &page.folder, &page.save})
                EXPECT_NEAR(beside->place().height(), page.name.place().height(), test_dpi() == 96 ? 0 : 1);
        });
    });
}

} // namespace
} // namespace app
