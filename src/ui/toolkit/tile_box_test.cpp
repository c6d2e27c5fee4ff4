#include "ui/toolkit/tile_box.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <set>

#include "ui/test_windows.h"
#include "ui/toolkit/scale.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(tile_box, gives_each_tile_the_first_free_place) {
    gtk_thread_t& ui = test_windows().thread;
    column_t a({.size = {434, 150}}), b({.size = {434, 170}}), c({.size = {212, 150}}),
        d({.size = {212, 150}}), e({.size = {212, 150}});
    tile_box_t box({}, a, b, c, d, e);
    window_t window({.title = "tiles", .size = {900, 700}}, scroll_area(box));
    window.show();
    struct row_t {
        int32_t width;
        std::vector<std::pair<int32_t, int32_t>> places; // column and row of each
    };
    const row_t rows[] = {
        {900, {{0, 0}, {2, 0}, {0, 1}, {1, 1}, {2, 1}}},
        {700, {{0, 0}, {0, 1}, {2, 0}, {2, 1}, {0, 2}}},
        {450, {{0, 0}, {0, 1}, {0, 2}, {1, 2}, {0, 3}}},
    };
    const auto found = [&] {
        const rect_t whole = box.place();
        std::set<int32_t> tops;
        for (const column_t* const tile : {&a, &b, &c, &d, &e})
            tops.insert(tile->place().top);
        std::vector<std::pair<int32_t, int32_t>> places;
        for (const column_t* const tile : {&a, &b, &c, &d, &e})
            places.emplace_back((tile->place().left - whole.left) / scaled(222),
                                std::distance(tops.begin(), tops.find(tile->place().top)));
        return places;
    };
    for (const auto& [width, places] : rows) {
        gtk_window_resize(GTK_WINDOW(window.gtk()), scaled(width), scaled(700));
        EXPECT_TRUE(eventually([&, &places = places] {
            ui.show_changes();
            return found() == places;
        })) << width;
        EXPECT_EQ(a.place().height() == b.place().height(), width == 900); // those of a row are equally high
    }
    c.set_visible(false); // and the others follow
    ui.show_changes();
    EXPECT_EQ(d.place().left, box.place().left);
    EXPECT_EQ(e.place().top, d.place().top);
}

} // namespace
} // namespace app
