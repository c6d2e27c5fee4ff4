#include "ui/toolkit/tabs.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include "base/errors/exception.h"
#include "ui/test_double_click.h"
#include "ui/toolkit/dialog.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(tab_view, selects_and_closes_pages) {
    test_windows();
    tab_view_t tabs;
    label_t one("one");
    label_t two("two");
    label_t three("three");
    std::string told;
    tabs.on_select([&] {
        const auto* const page = dynamic_cast<const label_t*>(tabs.selected());
        told += page ? page->text().c_str() : "none";
        told += " ";
    });
    const auto expect = [&](const char* events) { EXPECT_EQ(std::exchange(told, {}), events); };

    tabs.add(one, {});
    tabs.add(two, {});
    tabs.add(three, {});
    expect("one ");
    tabs.select(two);
    expect("two ");
    EXPECT_TRUE(two.is_visible());
    EXPECT_FALSE(one.is_visible());
    tabs.close(one); // before the selected one
    EXPECT_EQ(tabs.selected(), &two);
    expect("");
    EXPECT_THROW(tabs.select(one), invalid_argument_exception_t);
    EXPECT_THROW(tabs.close(one), invalid_argument_exception_t);
    tabs.close(two);
    expect("three ");
    tabs.close(three); // the only one
    expect("none ");
    EXPECT_EQ(tabs.selected(), nullptr);

    tabs.add(two, {}); // comes back
    expect("two ");
    {
        label_t brief("brief");
        tabs.add(brief, {});
        tabs.select(brief);
        expect("brief ");
    }
    expect("two ");
    EXPECT_EQ(tabs.count(), 1u);
}

TEST(tab_view, marks_what_is_unread_in_red) {
    test_windows();
    label_t page("page");
    tab_view_t tabs;
    tabs.add(page, {.title = string_t(news_mark) + "Alice"});
    window_t window({.title = "test"}, tabs);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const rect_t title = desktop.wait_for("\u25cf Alice").place;
        EXPECT_TRUE(eventually([&] {
            bool is_red = false;
            for (int32_t x = 0; x < 12 && !is_red; ++x)
                is_red = desktop.pixel({title.left + x, title.center().y}) == "#FB4137";
            return is_red;
        }));
    });
}

// A session ends on one page, or a copy asks something, while somebody writes on another.
TEST(tab_view, leaves_the_keys_to_the_page_that_is_seen) {
    gtk_thread_t& ui = test_windows().thread;
    entry_t entry;
    dialog_area_t area(label("Behind"));
    tab_view_t tabs;
    tabs.add(entry, {.title = "Front"});
    tabs.add(area, {.title = "Back"});
    window_t window({.title = "test", .size = {600, 300}}, tabs);
    window.show();
    entry.grab_focus();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Front");
        desktop.type("ab");
        ui.send([&] { area.show_dialog(message_dialog({.title = "Done"}, "All is well.")); });
        std::this_thread::sleep_for(std::chrono::seconds(1)); // by then a dialog takes keys
        desktop.type("cd");
        string_t text;
        EXPECT_TRUE(eventually([&] {
            ui.send([&] { text = entry.text(); });
            return text == "abcd";
        })) << text.c_str();
    });
}

TEST(tab_view, is_used_by_its_tabs) {
    gtk_thread_t& ui = test_windows().thread;
    set_double_click_time(60000); // for a busy machine
    tab_view_t tabs;
    std::atomic<int> asked = 0;
    tabs.add(label("the first page"), {.title = "First", .can_be_closed = false});
    tabs.add(label("the second page"), {.title = "Second"});
    tabs.add(label("the session"), {.title = "Session", .close_asked = [&] { ++asked; }});
    window_t window({.title = "test", .size = {600, 200}}, tabs);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto click_cross = [&](const char* tab, const char* times = "1") {
            const rect_t text = desktop.wait_for(tab).place;
            desktop.move({text.left - 14, text.center().y});
            desktop.run({"xdotool", "click", "--repeat", times, "--delay", "50", "1"});
        };
        desktop.wait_for("the first page");
        desktop.click("Second");
        desktop.wait_for("the second page");
        EXPECT_FALSE(desktop.shows("the first page"));
        click_cross("Second", "2"); // the next one's cross stands there now
        desktop.wait_for("the first page");
        EXPECT_FALSE(desktop.shows("Second"));
        std::this_thread::sleep_for(std::chrono::seconds(1));
        EXPECT_EQ(asked.load(), 0);
        set_double_click_time(0); // now he means it
        click_cross("Session");
        EXPECT_TRUE(eventually([&] { return asked == 1; }));
        EXPECT_TRUE(desktop.shows("the first page"));
        ui.send([&] { EXPECT_EQ(tabs.count(), 2u); });
    });
}

struct narrow_screen_t {
    narrow_screen_t() { test_screen = {640, 400}; }
};
class tabs_on_a_narrow_screen : narrow_screen_t, public testing::Test {};

TEST_F(tabs_on_a_narrow_screen, leave_the_buttons_behind_them_free) {
    test_windows();
    tab_view_t tabs;
    button_t button("Menu");
    tabs.strip_end().add(button);
    for (const char* const title : {"New Session", "Session Recordings", "Address Book", "Settings"})
        tabs.add(label(title), {.title = title, .drawing = {"gear"}});
    window_t window({.title = "test", .size = {600, 200}}, tabs);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        EXPECT_TRUE(eventually(
            [&] { return desktop.wait_for("Settings").place.right < desktop.wait_for("Menu").place.left; }));
        test_windows().thread.send(
            [&] { tabs.set_title(*tabs.selected(), "A computer with quite a long name"); });
        EXPECT_TRUE(eventually(
            [&] { return desktop.wait_for("Settings").place.right < desktop.wait_for("Menu").place.left; }));
    });
}

} // namespace
} // namespace app
