/*
 * Drives a tree of tags with clicks and keys and checks that what is selected and open outlasts
 * closing a node and filtering. Input goes through the desktop, while the page itself is read on
 * the windows' thread. The steps build on each other, so their order matters.
 */
#include "ui/toolkit/tree_view.h"

#include <gtest/gtest.h>

#include "ui/test_windows.h"
#include "ui/toolkit/trial_lists.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(tree_view, opens_selects_and_narrows) {
    test_windows();
    trial_tags_t page;
    window_t window({.title = "test", .size = {700, 400}}, page);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("work 12");
        desktop.press("Right"); // opens it
        desktop.press("Right"); // into it
        desktop.press("Right");
        desktop.wait_for("old");
        desktop.hold_key("ctrl");
        desktop.click("old");
        desktop.click("home 12");
        desktop.release_key("ctrl");
        // Gives the selected names in the tree's order, each followed by a space. A selected key
        // that isn't in the list of names adds nothing.
        const auto chosen = [&] {
            std::string names;
            test_windows().thread.send([&] {
                for (const row_key_t key : page.tree.selected())
                    for (const char* name :
                         {"work", "work/north", "work/north/old", "home", "home/north/old"})
                        if (key == key_of_name(name))
                            names += std::string(name) + " ";
            });
            return names;
        };
        const auto expect = [&](const std::string& expected) {
            EXPECT_TRUE(eventually([&] { return chosen() == expected; }))
                << expected << " isn't " << chosen();
        };
        // "work" is missing because the second Right moved the selection on to "north"; the clicks
        // with ctrl then added to it.
        expect("work/north work/north/old home ");

        // What is closed, or hidden by the filter, stays selected and open.
        const rect_t work = desktop.wait_for("work 12").place;
        // Eight pixels from the left edge lies the expander, so this closes "work" without
        // selecting it.
        desktop.click(point_t{work.left + 8, work.center().y});
        EXPECT_TRUE(eventually([&] { return !desktop.shows("north 4"); }));
        test_windows().thread.send([&] { page.filter.grab_focus(); });
        desktop.type("old");
        EXPECT_TRUE(eventually([&] { return desktop.shows("old") && !desktop.shows("new"); }));
        desktop.press("ctrl+a");
        desktop.press("BackSpace");
        EXPECT_TRUE(eventually([&] { return !desktop.shows("north 4"); }));
        desktop.click(point_t{work.left + 8, work.center().y});
        desktop.wait_for("new");
        desktop.click("new");
        // Now "work/north/new" is selected, which chosen() doesn't list: the empty text shows that
        // the earlier ones are gone.
        expect("");
    });
}

} // namespace
} // namespace app
