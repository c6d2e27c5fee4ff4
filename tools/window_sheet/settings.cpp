/*
 * Pictures the pages of the settings in their own window, locked for the whole computer, and
 * inside the main window, along with dialogs that some pages open. Pages are switched by calls
 * sent to the thread of the windows, while the test waits on the desktop for the texts to appear.
 * The list of pages comes from settings_rows(), so a new row is pictured without a change here.
 */
#include "config/access_password.h"
#include "ui/settings/test_settings.h"
#include "ui/toolkit/texts.h"
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

class settings_windows : public settings_test_t {
protected:
    // The state ends the picture's name, such as ", locked", and tells the pages of the two
    // installations apart.
    void take_pictures(test_desktop_t& desktop, installation_t installation, const std::string& state) {
        for (const settings_row_t& row : settings_rows()) {
            test_windows().thread.send([&] { show(row.number, installation); });
            const std::string title = tr(row.title).c_str();
            desktop.wait_for(title);
            take_picture("settings " + title + state);
        }
    }
};

TEST_F(settings_windows, own) {
    show(settings_number::interface);
    // Written before the pages show, so that there is a profile of the user's own beside
    // "Default".
    store->write(layer_id_t::system, "kl.security.permission_profiles.define.1", "Friends");
    use_windows([&](test_desktop_t& desktop) {
        take_pictures(desktop, installation_t::own, "");
        test_windows().thread.send([&] { show(settings_number::set_password); });
        desktop.wait_for("Confirm Password:");
        take_picture("settings password");
        desktop.type("kitten");
        desktop.wait_for("This password is too weak.");
        take_picture("settings weak password");
        desktop.press("Escape");

        // Goes straight into the store, as the dialog above was left with Escape and has set
        // nothing. The page is shown again afterwards.
        access_password_set(*store, "secret");
        test_windows().thread.send([&] { show(settings_number::security); });
        scroll_to(desktop, "Enable two-factor authentication", "Interactive Access");
        desktop.click("Enable two-factor authentication");
        desktop.wait_for("Verification code");
        take_picture("settings second factor");
        desktop.press("Escape");

        // The three entries stand last in the list, and "ups" is the distance from its end: End
        // and two steps up reach the one whose dialog has "Add", End alone the one with "Rename".
        for (const auto& [ups, button] : {std::pair(2, "Add"), {1, "Remove"}, {0, "Rename"}}) {
            scroll_to(desktop, "Default", "Permissions");
            desktop.click("Default");
            desktop.wait_for("Screen Sharing"); // else the next key comes before the list
            if (ups == 2)
                take_picture("settings profiles");
            desktop.press("End"); // it is too long for a small screen
            for (int i = 0; i < ups; ++i)
                desktop.press("Up");
            desktop.press("Return");
            desktop.wait_for(button);
            take_picture(std::string("settings ") + button);
            desktop.press("Escape");
            // The dialog must have made way for the page before the next round looks for "Default"
            // again.
            desktop.wait_for("Default");
        }
    });
}

TEST_F(settings_windows, of_the_computer) {
    show(settings_number::interface, installation_t::of_computer);
    use_windows(
        [&](test_desktop_t& desktop) { take_pictures(desktop, installation_t::of_computer, ", locked"); });
}

// Adds nothing to its base but a suite name, by which --gtest_filter can pick the test.
class settings_in_the_main_window : public viewer_windows {};

TEST_F(settings_in_the_main_window, tabs) {
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("General");
        desktop.wait_for("About Kelvane");
        take_picture("general menu");
        desktop.press("Escape");
        for (const settings_row_t& row : settings_rows()) {
            test_windows().thread.send([&] { window().show_page(main_page_kind_t::settings, row.number); });
            const std::string title = tr(row.title).c_str();
            desktop.wait_for(title);
            take_picture("settings in the main window, " + title);
        }
        // Relies on the loop having ended on the page with the version information, the last of
        // the rows.
        scroll_to(desktop, "Third party components and their licenses", "Version Information");
        desktop.click("Third party components and their licenses");
        desktop.wait_for("Third Party License Information");
        take_picture("licences");
    });
}

} // namespace
} // namespace app
