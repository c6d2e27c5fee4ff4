/*
 * Opens the main window on a small screen with large letters and checks that no text is cut off,
 * first on the first page, then on the licences page, then in a session with a picture.
 */
#include "ui/main/test_main_window.h"
#include "ui/test_cut_texts.h"

namespace app {
namespace {

struct narrow_screen_t { // a small one with large letters
    narrow_screen_t() { test_screen = {640, 400}; }
};
// The screen is the first base, so its size is set before the constructor of main_window_test_t
// runs.
class narrow_window : narrow_screen_t, public main_window_test_t {};

TEST_F(narrow_window, shows_whole_pages) {
    use_windows([&](test_desktop_t& desktop) {
        settings.write(layer_id_t::user, "kl.roster.adv_view", "false"); // with a column beside the tiles
        desktop.wait_for("Your Address");
        sleep_ms(300);
        EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << cut_texts();
        test_windows().thread.send([&] { window().show_page(main_page_kind_t::licences); });
        desktop.wait_for("Third Party License Information");
        EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << cut_texts();
        call().let_in(peer::own_version_record(), {permission_id_t::input});
        wait_for_picture();
        EXPECT_TRUE(eventually([] { return cut_texts().empty(); })) << cut_texts();
    });
}

} // namespace
} // namespace app
