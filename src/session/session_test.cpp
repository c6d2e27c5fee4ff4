#include "session/session.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include "channels/clipboard.h"
#include "session/test_viewer_session.h"

namespace app {
namespace {

using viewer_session = viewer_test_t;

int count(const std::string& text, const std::string& part) {
    int found = 0;
    for (size_t place = 0; (place = text.find(part, place)) != text.npos; place += part.length())
        ++found;
    return found;
}

std::string wants(session_command_t command) {
    return "wants " + std::to_string(static_cast<int>(command)) + "\n";
}

// The host's permissions may be there before the windows' thread has taken note of the session's start.
TEST_F(viewer_session, asks_for_each_thing_once) {
    with_session([&](session_t& session) {
        ASSERT_TRUE(host->hears("call"));
        host->set_permission(permission_id_t::lock_desk, true);
        ASSERT_TRUE(
            eventually([&] { return session.permission_state(permission_id_t::lock_desk).is_allowed(); }));
        host->tell(local::session_start_t());
        ASSERT_TRUE(eventually([&] { return session.is_live(); }));
    });
    ASSERT_TRUE(host->hears("wants 10"));
    with_session([](session_t& session) { session.screen().reset_resolution(); }); // the last
    ASSERT_TRUE(host->hears("wants 20"));
    const std::string heard = host->heard();
    EXPECT_EQ(heard.find("wants"), heard.find(wants(session_command_t::send_screen))) << heard;
    EXPECT_EQ(count(heard, wants(session_command_t::show_pointer)), 1) << heard;
    EXPECT_EQ(count(heard, wants(session_command_t::adaptive_quality)), 1) << heard;
}

const std::string silence = "notice kl.dlg.closed.backend_fault.title";
const std::string no_screen = "notice kl.dlg.closed.desk_access_denied.title";

// It may only be a loose cable. What the user is told meanwhile goes with the silence, and nothing else does.
TEST_F(viewer_session, tells_when_the_line_is_silent) {
    host->let_in(peer::own_version_record(), {permission_id_t::input});
    ASSERT_TRUE(window.hears("state 4"));
    with_session([](session_t& session) { session.input().send_key({38, XKB_KEY_a, 0, true}); });
    ASSERT_TRUE(host->hears("key " + std::to_string(KC_A)));
    host->tell(local::line_t(true));
    EXPECT_TRUE(window.hears(silence));
    EXPECT_TRUE(host->hears("-key " + std::to_string(KC_A)));
    host->tell(local::line_t(false));
    EXPECT_TRUE(window.hears("state 4"));

    host->tell(peer::notice_kind_t::cannot_capture);
    EXPECT_TRUE(window.hears(no_screen));
    host->tell(local::line_t(true));
    host->tell(local::line_t(false));
    host->tell(local::end_t(tramix_user_close));
    EXPECT_TRUE(window.hears("state 6"));
    EXPECT_TRUE(window.all().ends_with(no_screen + "\nstate 6\n")) << window.all();
}

class viewer_with_clipboard : public viewer_test_t {
protected:
    viewer_with_clipboard()
        : viewer_test_t(
              {[](feature_session_t& session) { return std::make_unique<clipboard_t>(session, desktop); }}) {}

private:
    class nothing_copied_t final : public local_clipboard_t {
        void add(listener_t& /*listener*/) override {}
        void remove(listener_t& /*listener*/) override {}
        void put(const copied_t& /*copied*/) override {}
        void clear(const copied_t::id_t& /*id*/) override {}
        uint32_t changes() const override { return 0; }
    };
    static inline nothing_copied_t desktop;
};

// As after a switch of the sides that only the other user has asked for.
TEST_F(viewer_with_clipboard, keeps_it_whatever_the_host_says_until_he_chooses_otherwise) {
    constexpr permission_id_t text = permission_id_t::clipboard, files = permission_id_t::clipboard_files;
    ASSERT_TRUE(host->hears("call"));
    local::session_start_t start;
    start.keeps_clipboard = true;
    host->tell(start);
    host->set_permission(text, true);
    with_session([&](session_t& session) {
        const session_feature_t& clipboard = *session.find<clipboard_t>();
        ASSERT_TRUE(eventually([&] { return session.permission_state(text).is_active(); }));
        EXPECT_EQ(clipboard.choice(text), false);
        EXPECT_EQ(clipboard.choice(files), true);
        session.request_permission(text, true);
        EXPECT_EQ(clipboard.choice(text), true);
    });
}

// Else a host could fill the memory: with a few bytes he has a shape of megabytes made.
TEST_F(viewer_session, tells_a_busy_window_only_the_last_shape) {
    host->let_in({}, {});
    ASSERT_TRUE(window.hears("state 4"));
    with_session([&](session_t& session) {
        peer::cursor_t shape;
        shape.flags = peer::cursor_t::is_unknown;
        for (int i = 0; i < 1000; ++i)
            host->say(shape);
        host->set_permission(permission_id_t::lock_desk, true); // behind them
        ASSERT_TRUE(
            eventually([&] { return session.permission_state(permission_id_t::lock_desk).is_allowed(); }));
    });
    EXPECT_TRUE(eventually([&] { return window.shapes > 0; }));
    on_ui([] {});
    EXPECT_LT(window.shapes, 10u);
}

// He would hear of it at each start, and the menu could only ask for it again.
TEST_F(viewer_session, forgets_the_wish_for_a_dark_screen_that_fails) {
    host->let_in(peer::own_version_record(), {permission_id_t::privacy_feature});
    ASSERT_TRUE(window.hears("state 4"));
    with_session(
        [](session_t& session) { session.request_permission(permission_id_t::privacy_feature, true); });
    ASSERT_TRUE(host->hears("wants 17"));
    host->answer(session_command_t::privacy, peer::command_result_t::failed);
    EXPECT_TRUE(window.hears("notice kl.dlg.privacy_failed.title"));
    const auto stored = settings.read("kl.session.privacy_feature");
    EXPECT_TRUE(stored && stored->text.ends_with(":false"));
}

// What the user chooses for all computers while he sees one counts there, too.
TEST_F(viewer_session, follows_the_newest_choice) {
    host->let_in({}, {});
    ASSERT_TRUE(window.hears("state 4"));
    uint32_t value = 0;
    with_session([&](session_t& session) {
        session.settings().show_remote_cursor.set(0);
        value = session.settings().show_remote_cursor.get();
    });
    EXPECT_EQ(value, 0u);
    settings.write(layer_id_t::user, "kl.image.show_remote_cursor_option", "1");
    EXPECT_TRUE(eventually([&] {
        with_session([&](session_t& session) { value = session.settings().show_remote_cursor.get(); });
        return value == 1;
    }));
}

} // namespace
} // namespace app
