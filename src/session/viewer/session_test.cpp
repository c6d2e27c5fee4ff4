#include "session/viewer/session.h"

#include <xkbcommon/xkbcommon-keysyms.h>

#include <array>

#include "channels/chat.h"
#include "channels/clipboard.h"
#include "channels/whiteboard/whiteboard_pen.h"
#include "feature/test_feature_session.h"
#include "recordings/recording_control.h"
#include "session/viewer/test_viewer_session.h"
#include "session/viewer/viewer_features.h"
#include "tunnels/viewer_tunnels.h"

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

// Somebody logs in over there, and the desktop that follows has still to be locked in the end.
TEST_F(viewer_session, asks_the_next_process_for_what_the_last_one_did) {
    peer::permission_t lock;
    lock.feature = right_of(permission_id_t::lock_desk).code;
    lock.state.set_allowed(true);
    host->let_in(peer::own_version_record(), {});
    ASSERT_TRUE(window.hears("state 4"));
    host->say(lock);
    with_session([](session_t& session) { session.request_permission(permission_id_t::lock_desk, true); });
    ASSERT_TRUE(host->hears("wants 16"));
    host->set_permission(permission_id_t::lock_desk, true);
    host->tell(peer::notice_kind_t::display_is_back);
    ASSERT_TRUE(host->hears("notice 4 /")); // go on
    ASSERT_TRUE(host->hears("wants 14"));
    with_session([](session_t&) {}); // all that it wants at first has left
    host->say(lock);
    EXPECT_TRUE(host->hears("wants 16"));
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

// The login has timed out while he typed, and the window is still to hear of it.
TEST_F(viewer_session, stays_closed_whatever_is_answered_too_late) {
    ASSERT_TRUE(host->hears("call"));
    local::login_question_t question;
    question.salts = blob_t(std::array<uint8_t, 16>{});
    host->tell(question);
    ASSERT_TRUE(window.hears("password"));
    with_session([&](session_t& session) {
        host->tell(local::end_t(tramix_rejected));
        ASSERT_TRUE(eventually([&] { return session.state() == connection_state_t::closed; }));
        session.submit_password("secret", false);
        session.submit_two_factor_code("123456");
    });
    on_ui([] {}); // behind all that the window is told
    EXPECT_TRUE(window.all().ends_with("password\nstate 6\n")) << window.all();
}

// Nobody is asked while Kelvane's window isn't open there.
TEST_F(viewer_session, waits_for_no_user_who_is_not_asked) {
    using enum peer::login_question_t::flags_t;
    ASSERT_TRUE(host->hears("call"));
    local::login_question_t question;
    question.flags = user_may_accept | user_could_accept | user_could_accept_here;
    host->tell(question);
    EXPECT_TRUE(window.hears("state 6"));
}

// The other computer's service is one of the first things that a restart ends there.
TEST_F(viewer_session, comes_back_after_a_restart_that_nobody_has_told_of) {
    ASSERT_TRUE(host->hears("call"));
    local::login_question_t question;
    question.salts = question.host_fingerprint = blob_t(std::array<uint8_t, 16>{});
    host->tell(question);
    ASSERT_TRUE(window.hears("password"));
    host->tell(local::session_start_t());
    local::keep_token_t token;
    token.kind = peer::login_kind_t::restart;
    token.token = question.salts;
    host->tell(token);
    host->tell(local::end_t(result_closed));
    EXPECT_TRUE(window.hears("state 7"));
}

// For as long as its window stays, perhaps for days.
TEST_F(viewer_session, keeps_only_the_last_picture_once_it_has_ended) {
    host->let_in(peer::own_version_record(), {});
    ASSERT_TRUE(window.hears("state 4"));
    host->tell(local::end_t(tramix_user_close));
    ASSERT_TRUE(window.hears("state 6"));
    EXPECT_TRUE(eventually([&] {
        bool is_alone = false;
        on_ui([&] { is_alone = window.picture.is_only_reference(); });
        return is_alone;
    }));
}

// As after another system has asked for an administrator on a screen of its own.
TEST_F(viewer_session, shows_the_screen_when_it_can_be_seen_again) {
    host->let_in(peer::own_version_record(), {});
    ASSERT_TRUE(window.hears("state 4"));
    host->tell(peer::notice_kind_t::cannot_capture);
    ASSERT_TRUE(window.hears(no_screen));
    host->tell(peer::notice_kind_t::can_capture);
    EXPECT_TRUE(window.hears("state 4"));
}

// The message would stand in the place of the files, and its only button ends the session.
TEST_F(viewer_session, needs_no_screen_for_files) {
    constexpr uint32_t files_and_chat = 10;
    host->let_in(peer::own_version_record(), {permission_id_t::file_manager}, 1, files_and_chat);
    ASSERT_TRUE(window.hears("state 4"));
    host->tell(peer::notice_kind_t::cannot_capture);
    host->answer(session_command_t::send_screen, peer::command_result_t::unsupported);
    host->tell(local::end_t(tramix_user_close));
    EXPECT_TRUE(window.hears("state 6"));
    EXPECT_EQ(window.all().find("notice"), std::string::npos) << window.all();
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
    start.keeps_clipboard = start.keeps_copied_files = true;
    host->tell(start);
    host->set_permission(text, true);
    with_session([&](session_t& session) {
        const session_feature_t& clipboard = *session.find<clipboard_t>();
        ASSERT_TRUE(eventually([&] { return session.permission_state(text).is_active(); }));
        EXPECT_EQ(clipboard.choice(text), false);
        EXPECT_EQ(clipboard.choice(files), false);
        session.request_permission(text, true); // there is no other switch for files
        EXPECT_EQ(clipboard.choice(text), true);
        EXPECT_EQ(clipboard.choice(files), true);
    });
}

// A customised build has it on. It is off after such a switch there, too.
TEST_F(viewer_with_clipboard, may_have_it_back_where_that_is_fixed) {
    constexpr permission_id_t text = permission_id_t::clipboard;
    settings.add_text_layer(layer_id_t::custom_overrides, "kl.security.frontend_clipboard=1\n");
    ASSERT_TRUE(host->hears("call"));
    local::session_start_t start;
    start.keeps_clipboard = true;
    host->tell(start);
    host->set_permission(text, true);
    with_session([&](session_t& session) {
        ASSERT_TRUE(eventually([&] { return session.permission_state(text).is_active(); }));
        EXPECT_TRUE(session.can_choose(text));
        session.request_permission(text, true);
        EXPECT_FALSE(session.can_choose(text));
    });
}

TEST_F(viewer_with_clipboard, takes_files_from_hosts_with_one_right_for_all_that_is_copied) {
    host->let_in({}, {permission_id_t::clipboard});
    ASSERT_TRUE(window.hears("state 4"));
    host->say(peer::copied_files_t(peer::copied_files_t::offer, 1));
    EXPECT_TRUE(eventually([&] { return ask(&clipboard_t::files).kind == offered_files_t::offered; }));
    host->set_permission(permission_id_t::clipboard_files, false);
    EXPECT_TRUE(eventually([&] { return ask(&clipboard_t::files).kind == offered_files_t::none; }));
}

class viewer_who_writes : public viewer_test_t {
protected:
    viewer_who_writes()
        : viewer_test_t(
              {[](feature_session_t& session) { return std::make_unique<chat_t>(session, texts); }}) {}

private:
    static inline const translations_t texts{"en"};
};

// He would read among his own words what nobody has got. The next user there may take minutes to answer.
TEST_F(viewer_who_writes, keeps_his_words_while_nobody_is_there) {
    host->let_in(peer::own_version_record(), {permission_id_t::input});
    ASSERT_TRUE(window.hears("state 4"));
    EXPECT_TRUE(eventually([&] { return ask(&chat_t::can_send); }));
    for (const char* const gone : {"the first user", "the next one, before his process has said a word"}) {
        host->tell(peer::notice_kind_t::display_restarts, peer::notice_t::waits_for_user);
        ASSERT_TRUE(window.hears("notice kl.dlg.wait_for_accept.title"));
        EXPECT_FALSE(ask(&chat_t::can_send)) << gone;
        host->tell(peer::notice_kind_t::display_is_back);
        ASSERT_TRUE(host->hears("notice 4 /")); // go on
        ASSERT_TRUE(window.hears("state 8"));
    }
    host->set_permission(permission_id_t::input, true);
    EXPECT_TRUE(eventually([&] { return ask(&chat_t::can_send); }));
}

class viewer_who_draws : public viewer_test_t {
protected:
    viewer_who_draws() : viewer_test_t({feature<whiteboard_pen_t>()}) {}
};

// He shows something to the other user, and mustn't change anything there by mistake.
TEST_F(viewer_who_draws, needs_no_control_for_his_pen) {
    host->let_in(peer::own_version_record(), {permission_id_t::whiteboard});
    ASSERT_TRUE(window.hears("state 4"));
    peer::permission_t control;
    control.feature = right_of(permission_id_t::input).code;
    control.state.set_allowed(true);
    control.state.set_enabled(false); // by himself
    host->say(control);
    with_session([](session_t& session) {
        ASSERT_TRUE(
            eventually([&] { return session.permission_state(permission_id_t::input).is_allowed(); }));
        session.find<whiteboard_pen_t>()->open();
    });
    with_session([](session_t& session) { session.input().send_pointer({.place = {10, 10}}); });
    EXPECT_TRUE(host->hears("wheel 0")); // a move
}

class viewer_with_vpn : public viewer_test_t {
protected:
    viewer_with_vpn() : viewer_test_t({feature<viewer_vpn_t>()}) {}
};

// The host says what he may do while his windows are still busy with the session's start.
TEST_F(viewer_with_vpn, begins_one_as_he_has_chosen_for_that_computer) {
    settings.write(layer_id_t::user, "kl.session.vpn_auto_config", "0011223344556677:false");
    with_session([&](session_t& session) {
        host->let_in(peer::own_version_record(), {permission_id_t::vpn, permission_id_t::input}, 1, 200);
        ASSERT_TRUE(
            eventually([&] { return session.permission_state(permission_id_t::input).is_allowed(); }));
    });
    with_session([](session_t& session) { session.find<viewer_vpn_t>()->start(); });
    EXPECT_TRUE(host->hears("vpn 1")); // with both addresses
    EXPECT_EQ(host->heard().find("vpn 0"), std::string::npos) << "none began by itself";
}

class viewer_who_records : public viewer_test_t {
protected:
    viewer_who_records() : viewer_test_t({feature<recording_control_t>()}) {}
};

TEST_F(viewer_who_records, is_offered_no_empty_film) {
    constexpr uint32_t files_and_chat = 10;
    host->let_in(peer::own_version_record(), {permission_id_t::record_session}, 1, files_and_chat);
    with_session([](session_t& session) {
        ASSERT_TRUE(eventually(
            [&] { return session.permission_state(permission_id_t::record_session).is_allowed(); }));
        EXPECT_FALSE(session.find<recording_control_t>()->can());
    });
}

// The session comes back by itself, and whoever has to keep a film of it looks elsewhere meanwhile.
TEST(recording_control, goes_on_after_the_restart_of_the_other_computer) {
    for (const char* const begins : {"0", "1", "true"}) { // the settings' page takes both as on
        const bool by_itself = *begins != '0';
        test_feature_session_t session(session_side_t::viewer);
        session.settings.put(layer_id_t::system, "kl.recording.auto_start.outgoing", begins);
        bool is_on = false;
        session.on_tell_service = [&](const packet_t& record) {
            is_on = static_cast<const local::recording_order_t&>(record).is_on;
        };
        recording_control_t recording(session);
        session.let_in(recording);
        EXPECT_EQ(is_on, by_itself);
        recording.set_on(!by_itself);
        const auto failed = make_ref<local::recording_state_t>(local::recording_state_t::failed);
        for (const record_handler_t& handler : static_cast<session_feature_t&>(recording).service_handlers())
            handler.call(failed); // the disk was full for a while
        session.end(recording, tramix_restarting);
        session.end(recording, result_client_offline); // it isn't there yet
        session.let_in(recording);
        EXPECT_EQ(is_on, !by_itself);
        session.end(recording, tramix_user_close);
        session.let_in(recording);
        EXPECT_EQ(is_on, by_itself);
    }
}

TEST(viewer_features, lock_the_other_desktop_where_the_administrator_wants_it) {
    for (const char* const always : {"0", "1", "true"}) {
        test_feature_session_t session(session_side_t::viewer);
        session.settings.put(layer_id_t::system, "kl.security.sess.lock_remote_account", always);
        bool locks = false;
        for (const feature_maker_t& make : basic_viewer_features())
            locks |= make(session)->choice(permission_id_t::lock_desk).value_or(false);
        EXPECT_EQ(locks, *always != '0') << always;
    }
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

// What has kept its monitors dark is gone, and whoever stands there can read them.
TEST_F(viewer_session, calls_no_screen_private_while_its_display_restarts) {
    host->let_in(peer::own_version_record(), {permission_id_t::privacy_feature});
    ASSERT_TRUE(window.hears("state 4"));
    const auto is_private = [&] {
        bool is_active = false;
        with_session([&](session_t& session) {
            is_active = session.permission_state(permission_id_t::privacy_feature).is_active();
        });
        return is_active;
    };
    EXPECT_TRUE(eventually(is_private));
    host->tell(peer::notice_kind_t::display_restarts);
    ASSERT_TRUE(window.hears("notice kl.dlg.closed.backend_fault.title"));
    EXPECT_FALSE(is_private());
    host->tell(peer::notice_kind_t::display_is_back);
    host->set_permission(permission_id_t::privacy_feature, true);
    EXPECT_TRUE(eventually(is_private));
}

// Each time a dialog is made, and a host could say it for ever.
TEST_F(viewer_session, tells_once_what_the_host_can_not_do) {
    host->let_in(peer::own_version_record(), {permission_id_t::privacy_feature});
    ASSERT_TRUE(window.hears("state 4"));
    with_session(
        [](session_t& session) { session.request_permission(permission_id_t::privacy_feature, true); });
    ASSERT_TRUE(host->hears("wants 17"));
    for (int i = 0; i < 1000; ++i) {
        host->answer(session_command_t::privacy, peer::command_result_t::failed);
        host->answer(session_command_t::send_screen, peer::command_result_t::unsupported);
    }
    host->tell(local::end_t(tramix_user_close));
    EXPECT_TRUE(window.hears("state 6"));
    EXPECT_EQ(count(window.all(), "notice "), 2) << window.all();
}

// He would be asked whether he shows his desktop, and give his files.
TEST_F(viewer_session, has_no_sides_to_switch_where_it_is_for_files) {
    constexpr uint32_t files_and_chat = 10;
    host->let_in(peer::own_version_record(), {permission_id_t::file_manager}, 1, files_and_chat);
    ASSERT_TRUE(window.hears("state 4"));
    with_session([](session_t& session) {
        EXPECT_TRUE(session.peer_program().capabilities.has(peer::capability_t::switch_sides));
        EXPECT_FALSE(session.can_switch_sides());
    });
}

// Each process over there begins by letting him control it.
TEST_F(viewer_session, gives_up_the_control_of_the_next_process_too) {
    host->let_in(peer::own_version_record(), {permission_id_t::input});
    ASSERT_TRUE(window.hears("state 4"));
    with_session([](session_t& session) { session.request_permission(permission_id_t::input, false); });
    ASSERT_TRUE(host->hears("wants 5"));
    host->tell(peer::notice_kind_t::display_is_back);
    ASSERT_TRUE(host->hears("notice 4 /")); // go on
    host->set_permission(permission_id_t::input, true);
    EXPECT_TRUE(host->hears("wants 5"));
}

// He sees one of its monitors in each. The next session begins with what he has chosen last.
TEST_F(viewer_session, leaves_another_window_of_the_same_computer_as_it_is) {
    host->let_in(peer::own_version_record(), {});
    ASSERT_TRUE(window.hears("state 4"));
    with_session([&](session_t& session) {
        const ref_ptr<local::route_t> line = session.route();
        const string_t computer =
            local::storage_name(session.peer_identity(), line ? line->fingerprint : string_t());
        ASSERT_FALSE(computer.is_empty());
        uint32_t changes = 0;
        peer_choices_t others_choices(settings, [&] { ++changes; }), next_choices(settings, [] {});
        peer_settings_t other(others_choices), next(next_choices);
        others_choices.set_peer(computer);
        session.settings().view_mode.set(3);
        EXPECT_EQ(session.settings().view_mode.get(), 3u);
        EXPECT_EQ(other.view_mode.get(), 3u);
        other.view_mode.set(2);
        EXPECT_EQ(other.view_mode.get(), 2u);
        EXPECT_EQ(session.settings().view_mode.get(), 3u);
        next_choices.set_peer(computer);
        EXPECT_EQ(next.view_mode.get(), 2u);
        session.settings().view_mode.set(1);
        changes = 0;
        other.view_mode.set(1); // which is stored already
        EXPECT_GT(changes, 0u);
    });
}

// The next session shall begin with the defaults. In this one, they would light monitors that he keeps dark.
TEST_F(viewer_session, goes_on_as_he_has_chosen_when_that_is_remembered_no_more) {
    host->let_in({}, {});
    ASSERT_TRUE(window.hears("state 4"));
    with_session([&](session_t& session) {
        session.settings().view_mode.set(2);
        settings.write(layer_id_t::user, "kl.session.remember_settings", "false");
        EXPECT_EQ(session.settings().view_mode.get(), 2u);
        peer_choices_t next_choices(settings, [] {});
        peer_settings_t next(next_choices);
        next_choices.set_peer(local::storage_name(session.peer_identity(), session.route()->fingerprint));
        EXPECT_EQ(next.view_mode.get(), 1u);
        EXPECT_EQ(session.settings().view_mode.get(), 2u);
    });
}

// A customised build has settings that nobody can change.
TEST_F(viewer_session, keeps_to_what_is_fixed) {
    host->let_in({}, {});
    ASSERT_TRUE(window.hears("state 4"));
    settings.add_text_layer(layer_id_t::custom_overrides, "kl.image.quality_preset=2\n");
    with_session([](session_t& session) {
        session.settings().quality_preset.set(0);
        EXPECT_EQ(session.settings().quality_preset.get(), 2u);
    });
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
