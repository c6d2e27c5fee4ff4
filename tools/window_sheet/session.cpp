/*
 * Leads session windows through what they can show: menus, the dialogs behind them, notices from
 * the other host, full screen, and entries that need another system at the other end. A test calls
 * a host, lets it in with the permissions that the entries need, waits for a text on the desktop
 * and takes the picture. The order matters, because a menu or dialog left open could cover what
 * the next step clicks.
 */
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

using peer::notice_kind_t;

TEST_F(viewer_windows, session) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(),
                    {permission_id_t::input, permission_id_t::restart, permission_id_t::privacy_feature});
        wait_for_picture();
        take_picture("session");
        for (const char* menu : {"Actions", "Keyboard settings", "Display settings", "Permissions"}) {
            desktop.click(menu);
            take_picture(std::string("menu ") + menu);
            desktop.press("Escape");
        }
        take_pictures_of_dialogs(
            desktop, {{"Switch sides", "Switch Sides"}, {"Restart remote device", "Remote Restart"}});
        // Nothing is clicked between these two notices, so waiting for the second title is what
        // keeps its picture from showing the first one.
        for (const auto& [notice, title] : {std::pair(notice_kind_t::display_restarts, "Please wait"),
                                            std::pair(notice_kind_t::cannot_capture, "Access Denied")}) {
            host.tell(notice);
            desktop.wait_for(title);
            take_picture(title);
        }
        // Each of these boxes is closed with OK, so that the next picture shows only its own and
        // the clicks further down reach the window.
        for (const auto& [step, title] : {std::pair(peer::restart_step_t::failed, "Could not Restart"),
                                          std::pair(peer::restart_step_t::not_allowed, "Restart Disabled")}) {
            host.tell(local::restart_t(step));
            desktop.wait_for(title);
            take_picture(title);
            desktop.click("OK");
        }
        peer::permission_t is_off;
        // The code comes from right_of(), so the test needn't repeat the number that goes over the
        // wire.
        is_off.feature = right_of(permission_id_t::privacy_feature).code;
        is_off.state.set_allowed(true);
        host.say(is_off);
        desktop.click("Permissions");
        desktop.click("Enable privacy mode");
        // The answer is sent anew on each try: one that comes before the window has handled the
        // click could be lost, and a single one would then leave the test waiting.
        EXPECT_TRUE(eventually([&] { // once he has wished for it
            host.answer(session_command_t::privacy, peer::command_result_t::unsupported);
            return desktop.shows("Privacy Mode Failed");
        }));
        take_picture("notice of the dark screen");
        desktop.click("OK");
        // Both settings are put before the entry is clicked. The folder doesn't exist, so saving
        // fails and the notice comes up.
        settings.put(layer_id_t::system, "kl.privacy.scrshot.path_cfg", "2");
        settings.put(layer_id_t::system, "kl.privacy.scrshot.path", "/media/a disk that isn't there");
        desktop.click("Actions");
        desktop.click("Take screenshot");
        desktop.wait_for("Screenshot Not Saved");
        take_picture("screenshot not saved");
        desktop.click("OK");
        desktop.click("Display settings");
        // This comes last, so no later step has to find a menu in full screen.
        desktop.click("Fullscreen mode");
        take_picture("full screen");
    });
}

// For the head of the README: docs/session.png.
TEST_F(viewer_windows, session_at_work) {
    // A second desktop, just as large as the picture that the host will send. An editor runs on
    // it, and its screen is read once.
    test_desktop_t other({960, 460});
    // DISPLAY has to name the desktop with the program's own windows; what belongs on the second
    // one is started through "other".
    setenv("DISPLAY", test_windows().desktop.display().c_str(), 1); // again, for later tests
    other.run({"xsetroot", "-solid", "#2f5d7c"});
    other.start_window_manager();
    const std::string letter = other.path("Offer.txt");
    write_file(letter,
               "Dear Ms Novak,\n\nthank you for your call. The new printer costs 240 euros,\n"
               "and we bring it on Thursday.\n\nKind regards\nAnna Berg\n");
    // An empty GTK_MODULES keeps the editor from loading modules named in the environment, and the
    // memory backend keeps it from reading or changing the user's settings.
    const child_process_t editor =
        other.start({"env", "GTK_MODULES=", "GSETTINGS_BACKEND=memory", "mousepad", letter});
    other.wait_for_window(".*Offer.txt.*");
    sleep_ms(2000); // they draw
    // These are raw pixels without a header, four bytes each, with blue first: 960 * 460 * 4 =
    // 1,766,400 bytes.
    const std::string pixels = other.run({"import", "-window", "root", "-depth", "8", "bgra:-"});
    surface_t shown({960, 460}, pixel_format_t::x8r8g8b8);
    // Goes row by row, since a surface may keep its rows further apart than their pixels need. Row
    // 2 begins at byte 2 * 3840 = 7680 of the text. If the text is too short, copy() throws as
    // soon as a row would begin behind its end.
    for (int32_t y = 0; y < shown.height(); ++y)
        pixels.copy(reinterpret_cast<char*>(shown.row(y)), shown.width() * 4, size_t{960} * 4 * y);
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        // Set before the host is let in, so that wait_for_picture() doesn't end with some other
        // picture.
        host.picture = shown;
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        desktop.wait_for("Actions");
        take_picture("session at work");
    });
}

// With what Linux hosts don't have.
TEST_F(viewer_windows, session_with_another_system) {
    use_windows([&](test_desktop_t& desktop) {
        using enum peer::capability_t;
        test_other_host_t& host = call();
        // This host is never let in: the choice of a user belongs to a call that is still waiting,
        // so the notice follows once the call was heard.
        EXPECT_TRUE(host.hears("call"));
        host.tell(notice_kind_t::accounts);
        desktop.wait_for("User account");
        take_picture("users to choose from");

        // A second call with its own host. Its capabilities and its platform bring entries into
        // the menus that our own version record wouldn't.
        test_other_host_t& other = call();
        other.let_in({.capabilities = peer::capability_flags_t::of(keyboard2,
                                                                   request_elevation,
                                                                   request_elevation_pw,
                                                                   send_sas,
                                                                   android_keys,
                                                                   remote_restart,
                                                                   volatile_token,
                                                                   switch_sides),
                      .platform = peer::platform_android},
                     {permission_id_t::input, permission_id_t::sas, permission_id_t::restart},
                     3);
        wait_for_picture();
        for (const char* menu : {"Actions", "Keyboard settings"}) {
            desktop.click(menu);
            take_picture(std::string("all of the menu ") + menu);
            desktop.press("Escape");
        }
        take_pictures_of_dialogs(desktop,
                                 {{"Request elevation", "Transmit authentication data"},
                                  {"Restart remote device", "Remote Restart"}});
        for (const auto& [notice, title] :
             {std::pair(notice_kind_t::cannot_capture, "Access Denied"),
              std::pair(notice_kind_t::elevation_failed, "Elevation failed"),
              std::pair(notice_kind_t::elevation_denied, "Elevation denied"),
              std::pair(notice_kind_t::wrong_credentials, "Elevation authentication error")}) {
            other.tell(notice);
            desktop.wait_for(title);
            take_picture(std::string(title) + " on another system");
            // The notice of cannot_capture gets no click, as in the first test; the other three
            // are closed before the next one comes.
            if (notice != notice_kind_t::cannot_capture)
                desktop.click("OK");
        }
        // The same notice as in the first test, but with waits_for_user its title is "Awaiting
        // Authentication" instead of "Please wait".
        other.tell(notice_kind_t::display_restarts, peer::notice_t::waits_for_user);
        desktop.wait_for("Awaiting Authentication");
        take_picture("Awaiting Authentication");
        other.answer(session_command_t::send_screen, peer::command_result_t::unsupported);
        desktop.wait_for("Not supported");
        take_picture("no screen to be shown");
    });
}

} // namespace
} // namespace app
