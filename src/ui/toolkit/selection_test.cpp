#include "ui/toolkit/selection.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace app {
namespace {

TEST(selection, follows_the_mouse) {
    struct tile_t : selectable_t {
        tile_t(selection_t& all, std::string& log, char letter)
            : selectable_t(all), events(log), name(letter) {}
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
    expect("+b");
    EXPECT_EQ(selection.members().size(), 3u);
    b.select_by_mouse(1, true);
    expect("-b");
    b.select_by_mouse(3, false);
    expect("-a-c+b");
    c->select_by_mouse(1, true);
    c.reset();
    b.select_by_mouse(1, false); // deselected and selected anew
    expect("+c-b+b");
    b.select_by_mouse(2, false);
    EXPECT_TRUE(selection.members().empty());
}

} // namespace
} // namespace app
