#include "ui/toolkit/entry.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <atomic>

#include "ui/test_windows.h"
#include "ui/toolkit/clipboard.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(entry, passes_what_the_user_does_through_its_filters) {
    gtk_thread_t& ui = test_windows().thread;
    entry_t entry({.can_be_cleared = true});
    std::vector<string_t> asked;
    entry.replace_input([](string_t text) {
        text.replace_char_with_text(',', "");
        return text;
    });
    entry.accept_only([&](const string_t& text) {
        asked.push_back(text);
        return !text.is_empty() && text.find("x") == string_t::not_found;
    });
    entry.set_text("xéa"); // whatever the filters say
    EXPECT_TRUE(asked.empty());
    entry.set_text("éa");
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, entry));
    window.show();

    use_windows([&](test_desktop_t& desktop) {
        const auto becomes = [&](const char* text) {
            const bool is_so = eventually([&] { return desktop.find(text).has_value(); });
            EXPECT_TRUE(is_so) << text;
        };
        desktop.wait_for("éa");
        for (const char* key : {"Home", "Right", "b", "x", "comma", "c"})
            desktop.press(key);
        becomes("ébca");
        desktop.press("BackSpace");
        becomes("éba");
        desktop.press("ctrl+a");
        desktop.press("Delete"); // nothing isn't valid
        desktop.press("End");
        desktop.press("d");
        becomes("ébad");
        ui.send([&] {
            const std::vector<string_t> expected = {"éba", "ébxa", "éba", "ébca", "éba", "", "ébad"};
            EXPECT_EQ(asked, expected);
            entry.accept_only(nullptr);
        });
        const rect_t text = desktop.wait_for("ébad").place;
        desktop.click(point_t{text.right + 10, text.center().y}); // the cross
        EXPECT_TRUE(eventually([&] { return !desktop.shows("ébad"); }));
    });
    EXPECT_TRUE(entry.text().is_empty());
}

// The method comes after the first window, and must not miss what is typed at once.
TEST(entry, gives_the_first_key_to_the_input_method) {
    gtk_thread_t& ui = test_windows().thread;
    const auto choose = [](const char* method) { // GTK asks anew after a change of settings
        if (method)
            g_setenv("GTK_IM_MODULE", method, TRUE);
        else
            g_unsetenv("GTK_IM_MODULE");
        g_object_notify(G_OBJECT(gtk_settings_get_default()), "gtk-im-module");
    };
    choose("cyrillic_translit");
    entry_t entry;
    window_t window({.title = "test", .size = {300, 100}}, column({.border = 20}, entry));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click(desktop.wait_for_window("test").center());
        desktop.type("fd");
        EXPECT_TRUE(eventually([&] {
            string_t text;
            ui.send([&] { text = entry.text(); });
            return text == "фд";
        }));
    });
    choose(nullptr);
}

// As when a whole line is copied from a letter.
TEST(entry, holds_one_line_whatever_is_pasted) {
    gtk_thread_t& ui = test_windows().thread;
    entry_t entry;
    entry_t own({.is_read_only = true});
    own.set_text("192.0.2.1");
    window_t window({.title = "test", .size = {300, 150}}, column({.spacing = 20, .border = 20}, entry, own));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        ui.send([] { copy_text("\n192.0.2.2\r\n"); });
        desktop.wait_for("192.0.2.1");
        desktop.press("ctrl+v");
        EXPECT_TRUE(eventually([&] { return desktop.shows("192.0.2.2"); }));

        for (const char* key : {"Tab", "ctrl+c", "Tab", "ctrl+v"}) // one to be read is selected as a whole
            desktop.press(key);
        EXPECT_TRUE(eventually([&] { return !desktop.shows("192.0.2.2"); }));
    });
    EXPECT_EQ(entry.text(), own.text());
}

TEST(entry, tells_keys_focus_and_changes) {
    gtk_thread_t& ui = test_windows().thread;
    std::string events;
    entry_t entry({.is_secret = true}, [&] { events += "enter "; });
    entry_t other;
    entry.on_escape([&] { events += "escape "; });
    entry.on_change([&] { events += std::string(entry.text().c_str()) + " "; });
    entry.on_focus([&](bool has_it) { events += has_it ? "in " : "out "; });
    window_t window({.title = "test", .size = {300, 150}},
                    column({.spacing = 20, .border = 20}, entry, other));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for_window("test");
        EXPECT_TRUE(eventually([&] {
            std::string now;
            ui.send([&] { now = events; });
            return now == "in ";
        }));
        desktop.press("Menu");
        desktop.wait_for("Select All");
        desktop.press("Escape");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("Select All"); }));
        // Who types fast presses Return before the last letter is up.
        desktop.run({"xdotool", "keydown", "a", "keydown", "Return", "keyup", "a", "keyup", "Return"});
        for (const char* key : {"Escape", "Tab"})
            desktop.press(key);
        desktop.type("done");
        desktop.wait_for("done");
        EXPECT_FALSE(desktop.shows("a")) << "a password";
    });
    EXPECT_EQ(events, "in a enter escape out ");
}

} // namespace
} // namespace app
