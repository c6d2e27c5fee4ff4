#include "ui/toolkit/long_list.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <set>

#include "ui/test_double_click.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/trial_lists.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

// Selects, scrolls, finds, renames and deletes among 100,000 files, which others change meanwhile.
TEST(long_list, is_used_by_keyboard_and_pointer_while_rows_come_and_go) {
    test_windows();
    trial_files_t page;
    window_t window({.title = "test", .size = {500, 400}}, page);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        const auto expect = [&](const std::string& expected, const std::function<std::string()>& question) {
            EXPECT_TRUE(eventually([&] { return asked(question) == expected; }))
                << expected << " isn't " << asked(question);
        };
        const auto selected = [&] {
            std::string names;
            for (const uint32_t row : page.list.selected())
                names += std::string(page.files[row].name.c_str()) + " ";
            return names;
        };
        const auto add = [&](const char* name) {
            test_windows().thread.send([&] {
                page.files.push_back({page.files.size() + 1000000, name, 5});
                page.show();
            });
        };
        const auto place = [&] {
            const rect_t row = page.list.cursor_place();
            return std::to_string(row.left) + " " + std::to_string(row.top);
        };
        desktop.wait_for("100000 files, 0 selected");
        asked([&] { return page.list.grab_focus(), ""; });
        const auto search = [&](const std::string& start) { // a pause of a second would begin another one
            EXPECT_TRUE(eventually([&] {
                desktop.type(start);
                return asked(selected).starts_with(start);
            })) << start;
        };
        search("mm0");
        const std::string first = asked(selected);
        const std::string first_place = asked(place);

        // What comes before it doesn't move it.
        add("aa new one");
        desktop.wait_for("100001 files, 1 selected");
        expect(first, selected);
        expect(first_place, place);
        desktop.press("shift+Down");
        desktop.press("shift+Down");
        desktop.wait_for("100001 files, 3 selected");

        // A name half typed goes on, in its row.
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("mm1 hal");
        add("aa another");
        desktop.type("f");
        desktop.press("Return");
        expect("mm1 half ", selected);
        // When the focus goes, it is kept, too; Escape gives back the old one.
        desktop.press("F2");
        desktop.press("ctrl+a");
        desktop.type("mm1 quarter");
        desktop.click(desktop.wait_for("100002 files, 1 selected").place.center()); // nothing
        asked([&] { return page.list.grab_focus(), ""; });
        expect("mm1 quarter ", selected);
        desktop.press("F2");
        desktop.type("forgotten");
        desktop.press("Escape");
        expect("mm1 quarter ", selected);
        desktop.click("Size");
        desktop.click("Name");
        expect("mm1 quarter ", selected);
        asked([&] { return page.list.grab_focus(), ""; });

        search("zz");
        desktop.press("F2"); // can't be changed
        desktop.press("Delete");
        desktop.wait_for("100001 files, 0 selected");
        desktop.press("Down"); // goes on from there
        expect("zz", [&] { return selected().substr(0, 2); });
        desktop.press("ctrl+a");
        desktop.wait_for("100001 files, 100001 selected");
        desktop.press("Home");
        desktop.press("Menu");
        desktop.click("Remove");
        desktop.wait_for("100000 files, 0 selected");
    });
}

TEST(long_list, shows_large_letters_whole) {
    test_windows();
    const extent_t size = scaled(extent_t{100, 23});
    cairo_surface_t* const row = cairo_image_surface_create(CAIRO_FORMAT_A8, size.width, size.height);
    cairo_t* const to = cairo_create(row);
    const label_t any("any");
    cell_painter_t(any.gtk(), to, size).write("_", {0, 0, 100, 23}, {.font = "DejaVu Sans 20"});
    cairo_surface_flush(row);
    const uint8_t* const pixels = cairo_image_surface_get_data(row);
    EXPECT_TRUE(std::any_of(pixels,
                            pixels + cairo_image_surface_get_stride(row) * size.height,
                            [](uint8_t pixel) { return pixel != 0; }));
    cairo_destroy(to);
    cairo_surface_destroy(row);
}

TEST(long_list, is_selected_opened_and_edited) {
    gtk_thread_t& ui = test_windows().thread;
    std::string events;
    std::vector<std::string> names = {"one", "two", "three"};
    long_list_t list({.columns = {{.title = "Name", .grows = true}, {.title = "Size", .widest = "1 KiB"}},
                      .has_titles = true,
                      .selects_many = true},
                     {.text = [&](uint32_t row, uint32_t column) -> string_t {
                         return column ? "1 KiB" : names[row].c_str();
                     }});
    list.show({1, 2, 3});
    const auto tell = [&](const char* event, uint32_t row) { events += event + std::to_string(row) + " "; };
    list.on_open([&](uint32_t row) { tell("open", row); });
    list.on_menu([&] { tell("menu", list.selected().size()); });
    list.on_title([&](uint32_t column) { tell("title", column); });
    list.on_edit([&](uint32_t row, const string_t& text) {
        tell("edit", row);
        names[row] = text.c_str();
        list.show({1, 2, 3});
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
        double_click(desktop, desktop.wait_for("three, 1 KiB").place.center());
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
        desktop.wait_for("new, 1 KiB");
    });
}

TEST(long_list, asks_only_for_what_shows) {
    test_windows();
    trial_files_t page;
    window_t window({.title = "test", .size = {500, 400}}, page);
    window.show();
    use_windows([&](test_desktop_t& desktop) { desktop.wait_for("100000 files, 0 selected"); });
    EXPECT_LT(page.asked, 1000u);
}

// Rows come, go, move, are selected and edited at random. The list always shows the same as a plain set
// tells.
TEST(long_list, keeps_what_is_selected_through_random_changes) {
    gtk_thread_t& ui = test_windows().thread;
    std::mt19937 random(7);
    std::vector<row_key_t> keys;
    std::set<row_key_t> marked;
    int edits = 0;
    long_list_t list({.selects_many = true}, {.text = [&](uint32_t row, uint32_t) {
                         return string_format("%u", static_cast<uint32_t>(keys.at(row)));
                     }});
    list.on_edit([&](uint32_t row, const string_t&) { edits += keys.at(row) > 0; });
    window_t window({.title = "test", .size = {200, 300}}, list);
    window.show();
    row_key_t last = 0;
    for (int round = 0; round < 3000; ++round) {
        for (uint32_t i = random() % 4; i; --i)
            keys.insert(keys.begin() + random() % (keys.size() + 1), ++last);
        for (uint32_t i = random() % 4; i && !keys.empty(); --i)
            keys.erase(keys.begin() + random() % keys.size());
        if (random() % 8 == 0)
            std::ranges::shuffle(keys, random);
        if (random() % 50 == 0)
            keys.clear();
        list.show(keys);
        std::erase_if(marked, [&](row_key_t key) { return std::ranges::find(keys, key) == keys.end(); });

        std::set<row_key_t> now;
        for (const uint32_t row : list.selected())
            now.insert(keys.at(row));
        ASSERT_EQ(now, marked) << round;
        if (!keys.empty() && random() % 3 == 0) {
            const uint32_t row = static_cast<uint32_t>(random() % keys.size());
            random() % 2 ? list.edit(row) : list.select(row);
            marked = {keys[row]};
        }
        if (random() % 4 == 0)
            ui.show_changes();
    }
}

} // namespace
} // namespace app
