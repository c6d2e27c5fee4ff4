/*
 * Runs the real gallery program on a desktop of its own and steers it by the texts it shows. The
 * first test walks through dialogs and popups, the second lets the program save its pages and
 * looks at the files left behind.
 */
#include <gtest/gtest.h>

#include "base/test_desktop.h"

// Uses the gallery as a person does, who reads and clicks.
namespace base {
namespace {

TEST(widget_gallery, shows_dialogs_and_popups) {
    test_desktop_t desktop;
    desktop.start_window_manager();
    const child_process_t gallery = desktop.start({TOOLS "/widget_gallery"});

    desktop.click("dialogs");
    desktop.click("Office");
    // Selects the old name, so that typing replaces it.
    desktop.press("ctrl+a");
    desktop.type("Kitchen");
    desktop.press("Return");
    desktop.wait_for("Its name is Kitchen");
    desktop.click("Message");
    desktop.click("OK");
    desktop.wait_for("Its name is Kitchen");

    desktop.click("File");
    desktop.wait_for_window("Choose a file");
    desktop.click("Cancel");
    // The window belongs to another process and closes some time after the click, so its end is
    // polled for.
    EXPECT_TRUE(eventually([&] { return !desktop.find_window("Choose a file"); }));
}

TEST(widget_gallery, saves_all_pages_without_a_complaint) {
    test_desktop_t desktop;
    child_process_t gallery = desktop.start({TOOLS "/widget_gallery", "--save", desktop.path("")});
    EXPECT_EQ(gallery.wait(), 0);
    EXPECT_EQ(read_file(desktop.path("complaints.txt")), "");
    for (const char* page : {"texts.png", "drawings.png"}) // the first and the last
        EXPECT_TRUE(std::filesystem::exists(desktop.path(page))) << page;
}

} // namespace
} // namespace base
