#include "recordings/recording_control.h"

#include "recordings/test_film.h"
#include "ui/main/test_main_window.h"
#include "ui/test_double_click.h"

namespace app {
namespace {

using local::recording_state_t;

class recording_window : public main_window_test_t {
protected:
    recording_window() { features.push_back(feature<recording_control_t>()); }
};

TEST_F(recording_window, offers_what_the_host_allows) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        EXPECT_FALSE(desktop.shows("Start session recording"));
        host.set_permission(permission_id_t::record_session, true);
        desktop.click("Start session recording");
        EXPECT_TRUE(host.hears("record 1"));
        host.tell(recording_state_t(recording_state_t::on));
        desktop.click("Stop session recording");
        EXPECT_TRUE(host.hears("record 0"));
        host.tell(recording_state_t(recording_state_t::failed));
        desktop.click("OK"); // he has heard of it
        EXPECT_TRUE(eventually([&] { return !desktop.shows("OK"); }));
        desktop.click("The session is no longer being recorded. Please check that the folder for recordings "
                      "exists, that you may write to it, and that the disk is not full.");
        EXPECT_TRUE(host.hears("record 1"));
        host.tell(recording_state_t(recording_state_t::on));
        desktop.wait_for("Stop session recording");
        host.set_permission(permission_id_t::record_session, false);
        host.tell(recording_state_t(recording_state_t::off)); // without his order
        desktop.wait_for("The session is no longer being recorded.");
        EXPECT_FALSE(desktop.shows("Stop session recording"));
    });
}

TEST_F(recording_window, shows_no_button_once_the_session_has_ended) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::record_session});
        wait_for_picture();
        host.tell(recording_state_t(recording_state_t::on));
        desktop.wait_for("Stop session recording");
        host.tell(local::end_t(tramix_user_close));
        desktop.wait_for("The session was closed by the remote user.");
        EXPECT_FALSE(desktop.shows("Stop session recording"));
    });
}

TEST_F(recording_window, tells_of_a_new_stream_before_it_begins) {
    use_windows([&](test_desktop_t&) {
        test_other_host_t& host = call();
        host.let_in(peer::own_version_record(), {permission_id_t::record_session});
        wait_for_picture();
        EXPECT_TRUE(host.hears("record 0"));
        host.tell(peer::notice_kind_t::display_is_back);
        EXPECT_TRUE(host.hears("record 0"));
        EXPECT_TRUE(host.hears("notice 4 /")); // go on
    });
}

// The page has a link to the settings.
TEST_F(recording_window, lists_the_folder_that_has_been_chosen_since) {
    const scratch_dir_t before, films;
    film_writer_t(films.path()).add_picture(0, {800, 500});
    settings.put(layer_id_t::system, "kl.recording.path_cfg", "2");
    settings.put(layer_id_t::system, "kl.recording.path", before.path());
    use_windows([&](test_desktop_t& desktop) {
        const auto open = [&](main_page_kind_t page) {
            test_windows().thread.send([&] { window().show_page(page); });
        };
        open(main_page_kind_t::recordings);
        desktop.wait_for("Change session recording settings");
        open(main_page_kind_t::settings);
        settings.put(layer_id_t::system, "kl.recording.path", films.path());
        open(main_page_kind_t::recordings);
        EXPECT_TRUE(eventually([&] { return desktop.mentions("film 0.kelvane"); }));
    });
}

TEST_F(recording_window, lists_and_plays_films) {
    const scratch_dir_t films;
    {
        film_writer_t film(films.path());
        film.add_picture(0, {800, 500});
        film.add(3'723'000, peer::pointer_place_t());
    }
    settings.put(layer_id_t::system, "kl.recording.path_cfg", "2");
    settings.put(layer_id_t::system, "kl.recording.path", films.path());
    use_windows([&](test_desktop_t& desktop) {
        desktop.click("General");
        desktop.click("Session Recordings");
        std::optional<point_t> row;
        ASSERT_TRUE(eventually([&] {
            for (const auto& shown : desktop.shown()) {
                if (shown.text.starts_with("film 0.kelvane"))
                    row = shown.place.center();
            }
            return row.has_value();
        }));
        double_click(desktop, *row);
        desktop.wait_for("Session Playback");
        rect_t time;
        const auto shows_time = [&](bool is_first_minute) {
            return eventually([&] {
                for (const auto& shown : desktop.shown()) {
                    if (shown.text.ends_with(" / 01:02:03")) {
                        time = shown.place;
                        return shown.text.starts_with("00:00:") == is_first_minute;
                    }
                }
                return false;
            });
        };
        ASSERT_TRUE(shows_time(true));
        desktop.click("Pause");
        desktop.click(point_t{time.left, time.top - 18}); // somewhere on its line
        EXPECT_TRUE(shows_time(false));

        desktop.click("Display settings");
        desktop.click("Original");
        EXPECT_TRUE(eventually([&] { return settings.read("kl.session.viewmode")->text == "0:0"; }));
    });
}

} // namespace
} // namespace app
