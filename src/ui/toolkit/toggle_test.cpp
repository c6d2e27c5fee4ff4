/*
 * Checks that a radio group has at most one member that is on, and that handlers find the new
 * state. The first test calls the controls directly, the second uses clicks and keys in a window
 * and compares the whole sequence of events.
 */
#include "ui/toolkit/toggle.h"

#include <gtest/gtest.h>

#include "ui/test_windows.h"
#include "ui/toolkit/button.h"
#include "ui/toolkit/window.h"

namespace app {
namespace {

TEST(radio_group, has_one_that_is_on) {
    test_windows();
    const radio_group_t group;
    int calls = 0;
    radio_option_t first("first", group, [&] { ++calls; });
    // Buttons can join a group as well as radio options.
    button_t second("second", group, [&] { ++calls; });
    EXPECT_TRUE(first.is_on());
    EXPECT_FALSE(second.is_on());
    {
        radio_option_t third("third", group);
        // It joined turned off, since the group already had members.
        third.set_on(true);
        EXPECT_FALSE(first.is_on());
    }
    EXPECT_FALSE(first.is_on() || second.is_on()); // the one that was on has gone
    second.set_on(true);
    // Changes made by set_on() call no handler.
    EXPECT_EQ(calls, 0);
}

TEST(toggle, changes_before_its_handler_is_called) {
    gtk_thread_t& ui = test_windows().thread;
    std::string events;
    const radio_group_t group;
    std::vector<std::unique_ptr<toggle_t>> all;
    const auto tell = [&](size_t index) {
        // The index is copied, but the list is looked at when the handler runs, after it has been
        // filled.
        return [&, index] { events += std::to_string(index) + (all[index]->is_on() ? "on " : "off "); };
    };
    all.push_back(std::make_unique<check_box_t>("Check", tell(0)));
    all.push_back(std::make_unique<radio_option_t>("First", group, tell(1)));
    all.push_back(std::make_unique<radio_option_t>("Second", group, tell(2)));
    all.push_back(std::make_unique<button_t>("Stays", tell(3), staying));
    column_t content({.spacing = 10, .border = 20});
    for (const auto& control : all)
        content.add(*control);
    window_t window({.title = "test", .size = {300, 250}}, content);
    window.show();
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("Check");
        desktop.press("space");
        desktop.press("Return"); // does nothing here
        desktop.click("Second");
        // It is on already and stays so, yet its handler is called again: the second "2on".
        desktop.press("space");
        desktop.click("First");
        desktop.click("Stays");
        desktop.click("Stays");
        EXPECT_TRUE(eventually([&] {
            std::string now;
            ui.send([&] { now = events; });
            // The last click's event; those before it have been noted by then.
            return now.ends_with("3off ");
        }));
    });
    EXPECT_EQ(events, "0on 0off 2on 2on 1on 3on 3off ");
    EXPECT_FALSE(all[2]->is_on());
}

} // namespace
} // namespace app
