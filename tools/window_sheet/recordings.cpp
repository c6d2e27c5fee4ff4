/*
 * Pictures a session before and during its recording, and then the player of a finished film. In
 * the first test the host is let in with the right to record, and the window is then told that
 * recording is on, which turns the text from start to stop. The second test writes a short film
 * itself, so the player needs no session.
 */
#include "recordings/recording_control.h"
#include "recordings/test_film.h"
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

TEST_F(viewer_windows, recording) {
    features.push_back(feature<recording_control_t>());
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::record_session});
        wait_for_picture();
        desktop.wait_for("Start session recording");
        take_picture("recording can begin");
        host.tell(local::recording_state_t(local::recording_state_t::on));
        desktop.wait_for("Stop session recording");
        take_picture("recording");
    });
}

TEST_F(viewer_windows, player) {
    const scratch_dir_t films;
    {
        // The writer is gone at the end of this block, before play() opens the film; the folder
        // lives on until the test ends.
        film_writer_t film(films.path());
        film.add_picture(0, {800, 500});
        // This entry sets the film's length: 600'000 ms are the 00:10:00 that the player shows
        // behind the slash.
        film.add(600'000, peer::pointer_place_t());
    }
    use_windows([&](test_desktop_t& desktop) {
        play(films / "film 0.kelvane");
        EXPECT_TRUE(eventually([&] { // it plays
            return std::ranges::any_of(desktop.shown(), [](const auto& shown) {
                return shown.text.ends_with(" / 00:10:00") && !shown.text.starts_with("00:00:00");
            });
        }));
        take_picture("player");
        for (const char* menu : {"Actions", "Display settings", "Permissions"}) {
            desktop.click(menu);
            take_picture(std::string("player's menu ") + menu);
            desktop.press("Escape");
        }
    });
}

} // namespace
} // namespace app
