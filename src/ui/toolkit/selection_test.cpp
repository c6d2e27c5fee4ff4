/*
 * Checks the selection twice: by direct calls on bare objects that log what they are told, and by
 * real keys on rows in a scrolled window. The first shows the exact order of notices, the second
 * that the keys follow the screen.
 */
#include "ui/toolkit/selection.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "ui/test_windows.h"
#include "ui/toolkit/label.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(selection, follows_the_mouse) {
    struct tile_t : selectable_t {
        tile_t(selection_t& all, std::string& log, char letter)
            : selectable_t(all), events(log), name(letter) {}
        // Each notice becomes a sign and a letter: "+a" when a is selected, "-a" when it no longer
        // is.
        void on_selected(bool on) override { (events += on ? '+' : '-') += name; }
        std::string& events;
        const char name;
    };
    selection_t selection;
    std::string events;
    tile_t a(selection, events, 'a');
    tile_t b(selection, events, 'b');
    auto c = std::make_unique<tile_t>(selection, events, 'c');
    const auto expect = [&](const char* expected) { EXPECT_EQ(std::exchange(events, {}), expected); };

    a.select_by_mouse(1, false);
    b.select_by_mouse(1, true);
    c->select_by_mouse(1, true);
    expect("+a+b+c");
    b.select_by_mouse(3, false); // for a menu that means all three
    // b was selected already, so the others stay, but it is told again.
    expect("+b");
    EXPECT_EQ(selection.members().size(), 3u);
    b.select_by_mouse(1, true);
    expect("-b");
    b.select_by_mouse(3, false);
    // Now b isn't selected, so the right button drops the other two, in the order of their
    // selection, before it takes b.
    expect("-a-c+b");
    c->select_by_mouse(1, true);
    // A tile that goes while selected gets no notice, but leaves the list: no "-c" follows.
    c.reset();
    b.select_by_mouse(1, false); // deselected and selected anew
    expect("+c-b+b");
    b.select_by_mouse(2, false);
    EXPECT_TRUE(selection.members().empty());
}

TEST(selection, follows_the_keys) {
    struct row_widget_t : row_t, selectable_t {
        row_widget_t(selection_t& all, const char* name)
            : row_t(layout_t{.border = 5}), selectable_t(all), text(name) {
            add(text);
        }
        void on_selected(bool on) override { set_panel({.background = on ? light_blue : white}); }
        label_t text;
    };
    test_windows();
    selection_t selection;
    row_widget_t rows[] = {{selection, "one"}, {selection, "two"}, {selection, "three"}, {selection, "four"}};
    std::string events;
    // The fourth row stands first, so that the order on the screen differs from that of
    // construction. The results below are in the order of the array: one, two, three, four.
    selection_area_t area(selection, column({}, rows[3], rows[0], rows[1], rows[2]));
    area.on_delete([&] { events += "delete "; });
    window_t window({.title = "test", .size = {200, 60}}, scroll_area(area));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto expect = [&](const std::string& expected) {
            std::string now;
            EXPECT_TRUE(eventually([&] {
                test_windows().thread.send([&] {
                    now = events;
                    for (const row_widget_t& row : rows)
                        now += row.is_selected() ? "x" : "-";
                });
                return now == expected;
            })) << expected
                << " isn't " << now;
        };
        desktop.wait_for("four");
        test_windows().thread.send([&] { area.grab_focus(); });
        desktop.press("Down");
        expect("---x"); // as they stand on the screen
        desktop.press("Down");
        desktop.press("shift+Down");
        // The second Down went to "one", and Shift adds "two".
        expect("xx--");
        desktop.press("shift+Up");
        desktop.press("shift+Up");
        // The anchor is still "one": the first step back drops "two", the second reaches "four"
        // above it.
        expect("x--x");
        desktop.press("End");
        expect("--x-");
        desktop.wait_for("three"); // the page has followed
        desktop.press("ctrl+a");
        desktop.press("Delete");
        expect("delete xxxx");
    });
}

} // namespace
} // namespace app
