#include "ui/toolkit/list_view.h"

#include <gtest/gtest.h>

#include "base/errors/exception.h"
#include "ui/test_windows.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(list_view, is_selected_opened_and_edited) {
    gtk_thread_t& ui = test_windows().thread;
    std::string events;
    list_view_t list({.columns = {{.title = "Name", .grows = true, .is_editable = true}, {.title = "Size"}},
                      .has_titles = true,
                      .selects_many = true});
    for (const char* name : {"one", "two", "three"})
        list.add({.texts = {name, "1 KiB"}, .drawing = {"check"}});
    EXPECT_THROW(list.set(3, {}), invalid_argument_exception_t);
    const auto tell = [&](const char* event, uint32_t row) { events += event + std::to_string(row) + " "; };
    list.on_open([&](uint32_t row) { tell("open", row); });
    list.on_menu([&] { tell("menu", list.selected().size()); });
    list.on_title([&](uint32_t column) { tell("title", column); });
    list.on_edit([&](uint32_t row, uint32_t column, const string_t& text) {
        tell("edit", row);
        EXPECT_EQ(column, 0u);
        list.set(row, {.texts = {text, "2 KiB"}});
    });
    window_t window({.title = "test", .size = {300, 250}}, list);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto expect = [&](const std::string& expected) {
            EXPECT_TRUE(eventually([&] {
                std::string now;
                ui.send([&] { now = events; });
                return now == expected;
            })) << expected
                << " isn't " << events;
            ui.send([&] { events.clear(); });
        };
        desktop.click("Size");
        expect("title1 ");
        desktop.click("two, 1 KiB");
        desktop.press("Return");
        expect("open1 ");
        desktop.move(desktop.wait_for("three, 1 KiB").place.center());
        desktop.run({"xdotool", "click", "--repeat", "2", "--delay", "20", "1"});
        expect("open2 ");
        desktop.click("two, 1 KiB");
        desktop.hold_key("ctrl");
        desktop.click("three, 1 KiB");
        desktop.release_key("ctrl");
        desktop.click("two, 1 KiB", 3); // one of both
        expect("menu2 ");
        desktop.click("one, 1 KiB", 3); // another one
        expect("menu1 ");
        ui.send([&] { list.edit(0); });
        desktop.press("ctrl+a");
        desktop.type("new");
        desktop.press("Return");
        expect("edit0 ");
        desktop.wait_for("new, 2 KiB");
    });
    list.remove(1);
    EXPECT_EQ(list.count(), 2u);
    list.clear();
    EXPECT_TRUE(list.selected().empty());
}

} // namespace
} // namespace app
