#include "ui/toolkit/wrap_box.h"

#include <gtest/gtest.h>
#include <gtk/gtk.h>

#include <random>

#include "ui/test_windows.h"
#include "ui/toolkit/trial_lists.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

// 500 tags come and go while the window changes its width.
TEST(wrap_box, keeps_its_children_in_order) {
    gtk_thread_t& ui = test_windows().thread;
    std::mt19937 random(5);
    wrap_box_t box;
    std::vector<std::unique_ptr<widget_t>> tags;
    window_t window({.title = "test", .size = {400, 300}}, box);
    window.show();
    const auto check = [&](int32_t width) {
        gtk_window_resize(GTK_WINDOW(window.gtk()), width, 300);
        ASSERT_TRUE(eventually([&] { // the window manager has to agree
            ui.show_changes();
            return box.place().width() == width;
        }));
        const int32_t right = box.place().right;
        rect_t before;
        ASSERT_EQ(box.count(), tags.size());
        for (const auto& tag : tags) {
            const rect_t place = tag->place();
            const bool goes_on = place.top == before.top && place.left == before.right + 5;
            const bool is_next_row = place.top == before.top + 29 && place.left == tags.front()->place().left;
            ASSERT_TRUE(goes_on || is_next_row || tag == tags.front());
            const bool had_room = before.right + 5 + place.width() <= right - 20; // beside the scroll bar
            ASSERT_FALSE(is_next_row && had_room);
            before = place;
        }
    };
    for (int round = 0; round < 1000; ++round) {
        if (tags.size() < 500 && random() % 3) {
            tags.push_back(trial_tags_t::tag(string_t(static_cast<uint32_t>(1 + random() % 20), 'm')));
            box.add(*tags.back());
        } else if (!tags.empty()) {
            const auto tag = tags.begin() + static_cast<std::ptrdiff_t>(random() % tags.size());
            box.remove(**tag);
            tags.erase(tag);
        }
        if (round % 20 == 0)
            check(static_cast<int32_t>(250 + random() % 700));
    }
    check(500);
}

} // namespace
} // namespace app
