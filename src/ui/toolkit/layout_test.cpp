#include "ui/toolkit/layout.h"

#include <gtest/gtest.h>

#include "base/text/format.h"
#include "ui/test_windows.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/elastic_row.h"
#include "ui/toolkit/entry.h"
#include "ui/toolkit/panned_area.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/section_view.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(layout, keeps_what_was_made_on_the_spot_and_lets_go_of_the_rest) {
    test_windows();
    int deleted = 0;
    struct counted_t : label_t {
        explicit counted_t(int& count) : label_t("made"), deleted(count) {}
        ~counted_t() override { ++deleted; }
        int& deleted;
    };
    label_t named("named");
    {
        column_t first({}, named, row({}, std::make_unique<counted_t>(deleted)));
        EXPECT_EQ(first.count(), 2u);
        row_t second({}, named); // moves
        EXPECT_EQ(first.count(), 1u);
        first.clear();
        EXPECT_EQ(deleted, 1);
        {
            label_t brief("brief");
            second.add(brief);
            EXPECT_EQ(second.count(), 2u);
        }
        EXPECT_EQ(second.count(), 1u);
    }
    EXPECT_EQ(named.text(), "named");
    row_t third({}, named);
    EXPECT_EQ(third.count(), 1u);
}

TEST(section_view, leads_to_all_of_a_page_that_is_wider_than_the_screen) {
    gtk_thread_t& ui = test_windows().thread;
    button_t far("Far"), near("Near");
    section_view_t sections("Sections");
    sections.add("Wide", {"gear"}, [&]() -> std::unique_ptr<widget_t> {
        return row({}, near, gap({test_screen.width, 0}), far);
    });
    sections.select(0);
    window_t window({.title = "test", .size = {920, 300}}, sections);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Near");
        EXPECT_FALSE(desktop.shows("Far"));
        ui.send([&] { far.grab_focus(); });
        desktop.wait_for("Far");
        ui.send([&] { near.grab_focus(); });
        desktop.wait_for("Near");
    });
}

TEST(section_view, leads_to_all_sections_in_a_low_window) {
    test_windows();
    section_view_t sections("Sections");
    for (int i = 1; i <= 20; ++i)
        sections.add(string_format("Section %i", i), {"gear"}, [] { return label("page"); });
    sections.select(0);
    window_t window({.title = "test", .size = {920, 300}}, sections);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const point_t list = desktop.wait_for("Section 2").place.center();
        EXPECT_FALSE(desktop.shows("Section 20"));
        for (int i = 0; i < 20; ++i)
            desktop.click(list, 5); // the wheel
        desktop.click("Section 20");
        EXPECT_TRUE(eventually([&] { return sections.selected() == 19u; }));
        for (const uint32_t other : {0u, 15u}) { // as a menu does
            test_windows().thread.send([&] { sections.select(other); });
            desktop.wait_for("Section " + std::to_string(other + 1));
        }
    });
}

TEST(elastic_row, shares_what_its_window_has) {
    test_windows();
    entry_t book, search;
    button_t tool("Tool");
    tool.set_size({100, -1});
    elastic_row_t bar({}, {{book, 50, 250}, {search, 50, 250}}, book, search, tool, filler());
    window_t window({.title = "test", .size = {300, 100}}, column({}, bar, filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto is_wide = [&](const widget_t& field, int32_t width) {
            return eventually([&] {
                int32_t now = 0;
                test_windows().thread.send([&] { now = field.place().width(); });
                return std::abs(now - scaled(width)) <= scaled(1);
            });
        };
        desktop.wait_for("Tool");
        EXPECT_TRUE(is_wide(search, 100));
        test_windows().thread.send([&] { book.set_visible(false); });
        EXPECT_TRUE(is_wide(search, 200));
        desktop.resize_window("test", scaled(extent_t{600, 100}));
        EXPECT_TRUE(is_wide(search, 250));
    });
}

TEST(panned_area, ends_with_the_window) {
    test_windows();
    auto content = column({}, grow(scroll_area(gap({100, 2000}))), label("Below the list"));
    window_t window({.title = "test", .size = {300, 200}},
                    std::make_unique<panned_area_t>(std::move(content)));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.wait_for("Below the list");
        const rect_t place = desktop.wait_for_window("test");
        EXPECT_LE(desktop.wait_for("Below the list").place.bottom, place.bottom);
    });
}

TEST(label, gives_its_width_back) {
    test_windows();
    const char* const text =
        "A text that takes one line in a wide window, and several lines in a narrow one.";
    label_t wrapping(text, wrapped);
    window_t window({.title = "test", .size = {800, 100}}, column({.border = 10}, wrapping, filler()));
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto is_shown_in = [&](int32_t width, bool is_high) {
            return eventually([&] {
                const rect_t place = desktop.wait_for(text).place;
                return place.width() == width && (place.height() > 30) == is_high;
            });
        };
        desktop.wait_for_window("test");
        EXPECT_TRUE(is_shown_in(780, false));
        for (int i = 0; i < 2; ++i) {
            desktop.resize_window("test", {200, 200});
            EXPECT_TRUE(is_shown_in(180, true));
            desktop.resize_window("test", {800, 200});
            EXPECT_TRUE(is_shown_in(780, false));
        }
    });
}

} // namespace
} // namespace app
