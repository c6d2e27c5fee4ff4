#include "actor/test_run.h"
#include "session/service/test_session.h"
#include "session/viewer/test_viewer_session.h"

namespace app {
namespace {

using enum peer::capability_t;
using peer::notice_kind_t;

using other_systems = viewer_test_t;

constexpr auto all_of_them =
    peer::capability_flags_t::of(keyboard2, request_elevation, request_elevation_pw, send_sas, android_keys);

// The user there lets him in while the question is still on its way to the viewer's login.
TEST_F(other_systems, ask_nobody_who_is_in) {
    host->let_in({}, {});
    ASSERT_TRUE(window.hears("state 4"));
    local::login_question_t question;
    host->tell(question);
    question.kind = local::login_question_t::kind_t::code;
    host->tell(question);
    host->tell(local::end_t(tramix_user_close));
    EXPECT_TRUE(window.hears("state 6"));
    EXPECT_FALSE(window.has_asked_for_code);
    EXPECT_EQ(host->heard().find("end\n"), std::string::npos) << host->heard();
}

TEST_F(other_systems, offer_what_they_announce) {
    host->let_in({.capabilities = all_of_them, .platform = peer::platform_android},
                 {permission_id_t::input, permission_id_t::sas});
    ASSERT_TRUE(window.hears("state 4"));
    EXPECT_TRUE(ask(&elevation_t::can));
    EXPECT_TRUE(ask(&elevation_t::can_with_password));
    EXPECT_TRUE(ask(&viewer_input_t::has_android_keys));
    EXPECT_TRUE(eventually([&] { return ask(&viewer_input_t::can_ctrl_alt_del); }));

    with_session([](session_t& session) { session.input().send_ctrl_alt_del(); });
    EXPECT_TRUE(host->hears("ctrl-alt-del"));
    with_session([](session_t& session) { session.input().send_special_key(KC_ANDROID_HOME, true); });
    EXPECT_TRUE(host->hears("key 116"));
    host->set_permission(permission_id_t::input, false); // while it is down
    EXPECT_TRUE(host->hears("-key 116"));
    EXPECT_FALSE(ask(&viewer_input_t::can_ctrl_alt_del));

    with_session([](session_t& session) { session.find<elevation_t>()->ask(); });
    EXPECT_TRUE(host->hears("notice 5 /"));
    with_session([](session_t& session) { session.find<elevation_t>()->give_account("admin", "secret"); });
    EXPECT_TRUE(host->hears("notice 8 admin/secret"));
    const struct {
        notice_kind_t kind;
        uint32_t flags;
        const char* notice;
    } cases[] = {{notice_kind_t::display_restarts, peer::notice_t::waits_for_user, "wait_for_auth"},
                 {notice_kind_t::elevation_failed, 0, "failed"},
                 {notice_kind_t::elevation_denied, 0, "denied"},
                 {notice_kind_t::wrong_credentials, 0, "incorrect_credentials"}};
    for (const auto& [kind, flags, notice] : cases) {
        host->tell(kind, flags);
        EXPECT_TRUE(window.hears(std::string("notice kl.dlg.elevation.") + notice + ".title")) << notice;
    }
    host->answer(session_command_t::send_screen, peer::command_result_t::unsupported);
    EXPECT_TRUE(window.hears("notice kl.dlg.closed.err_display_server_not_supported.title"));
}

// Its user has agreed to more rights, and another process has them.
TEST_F(other_systems, offer_what_their_next_process_can_do) {
    host->let_in({.capabilities = peer::capability_flags_t::of(request_elevation)},
                 {permission_id_t::input, permission_id_t::sas});
    ASSERT_TRUE(window.hears("state 4"));
    EXPECT_TRUE(ask(&elevation_t::can));
    EXPECT_FALSE(ask(&viewer_input_t::can_ctrl_alt_del));
    local::host_t known;
    known.program.capabilities = peer::capability_flags_t::of(send_sas);
    host->tell(known);
    EXPECT_TRUE(eventually([&] { return ask(&viewer_input_t::can_ctrl_alt_del); }));
    EXPECT_FALSE(ask(&elevation_t::can));
}

TEST_F(other_systems, are_not_seen_in_a_linux_host) {
    host->let_in(peer::own_version_record(), {permission_id_t::input, permission_id_t::sas});
    ASSERT_TRUE(window.hears("state 4"));
    EXPECT_FALSE(ask(&elevation_t::can));
    EXPECT_FALSE(ask(&viewer_input_t::has_ctrl_alt_del));
    EXPECT_FALSE(ask(&viewer_input_t::has_android_keys));
}

TEST_F(other_systems, ask_for_one_of_their_users) {
    const struct {
        const char* typed;
        const char* sent;
    } cases[] = {{"", "notice 15 /"}, {"CORP\\alice", "notice 15 alice/CORP"}, {"bob", "notice 15 bob/"}};
    ASSERT_TRUE(host->hears("call"));
    std::atomic<int> questions = 0;
    with_session(
        [&](session_t& session) { session.find<user_choice_t>()->on_question([&] { ++questions; }); });
    for (const auto& [typed, sent] : cases) {
        const int before = questions;
        host->tell(notice_kind_t::accounts);
        ASSERT_TRUE(eventually([&] { return questions == before + 1; }));
        with_session([typed = typed](session_t& session) { session.find<user_choice_t>()->choose(typed); });
        EXPECT_TRUE(host->hears(sent)) << sent;
    }
}

// Beyond the viewer's service, where the host is only a line.
TEST(service_to_other_systems, passes_on_what_they_alone_understand) {
    using kind_t = peer::notice_kind_t;
    fiber::run_in_fiber([] {
        test_service_t viewer;
        vorlix::test_node_t host;
        host.node.take_calls();
        const auto frontend = viewer.call(host.address());
        const auto line = make_ref<vorlix::channel_stream_t>(vorlix::accept(host.node));
        line->records().set<peer::request_t>();
        line->records().set<peer::notice_t>();
        line->records().set<peer::restart_t>();
        const auto receive = [&]<class Record>(std::in_place_type_t<Record>) {
            const auto got = fiber::fiber_wait_if(
                [&](const fiber::msg_t& message) {
                    return bool(vorlix::record_cast<Record>(message, *line));
                },
                vorlix::enough_time);
            return got.message ? vorlix::record_cast<Record>(*got.message, *line) : make_ref<Record>();
        };
        const auto next_notice = [&] {
            const auto notice = receive(std::in_place_type<peer::notice_t>);
            return std::to_string(static_cast<int>(notice->kind)) + " " + std::string(notice->user.view()) +
                   "/" + std::string(notice->password_or_domain.view()) + " " + std::to_string(notice->flags);
        };
        const auto tell = [&](const peer::record_t& record) { line->write_packet(record, record.channel()); };
        const auto event_after = [&](kind_t kind, uint32_t flags = 0) {
            peer::notice_t notice;
            notice.kind = kind;
            notice.flags = flags;
            tell(notice);
            const auto event = frontend->receive<local::notice_t>();
            return event ? event->kind : notice_kind_t();
        };

        receive(std::in_place_type<peer::request_t>);
        tell(peer::welcome_t());
        ASSERT_TRUE(frontend->receive<local::host_t>());
        EXPECT_EQ(event_after(kind_t::accounts), notice_kind_t::accounts);
        frontend->send(local::notice_t(kind_t::elevate)); // too early
        frontend->send(local::notice_t(kind_t::choose_account, "alice", "CORP"));
        EXPECT_EQ(next_notice(), "15 alice/CORP 0");
        frontend->send(local::notice_t(kind_t::choose_account));
        EXPECT_EQ(next_notice(), "15 / 1");

        tell(peer::version_t());
        ASSERT_TRUE(frontend->receive<local::session_start_t>());
        frontend->send(local::notice_t(kind_t::elevate));
        EXPECT_EQ(next_notice(), "5 / 0");
        frontend->send(local::restart_t(peer::restart_step_t::give_token));
        receive(std::in_place_type<peer::restart_t>);
        peer::restart_t refused;
        refused.step = peer::restart_step_t::no_way_back;
        tell(refused);
        const auto news = frontend->receive<local::restart_t>();
        ASSERT_TRUE(news);
        EXPECT_EQ(news->step, peer::restart_step_t::failed);
        frontend->send(local::notice_t(kind_t::elevate_as, "admin", "secret"));
        EXPECT_EQ(next_notice(), "8 admin/secret 0");
        EXPECT_EQ(event_after(kind_t::display_restarts, peer::notice_t::waits_for_user),
                  notice_kind_t::display_restarts);
        EXPECT_EQ(event_after(kind_t::elevation_failed), notice_kind_t::elevation_failed);
        EXPECT_EQ(event_after(kind_t::elevation_denied), notice_kind_t::elevation_denied);
        EXPECT_EQ(event_after(kind_t::wrong_credentials), notice_kind_t::wrong_credentials);

        peer::version_t more; // which it can do with these rights
        more.program.capabilities = peer::capability_flags_t::of(send_sas);
        tell(more);
        const auto known = frontend->receive<local::host_t>();
        ASSERT_TRUE(known);
        EXPECT_EQ(known->program, more.program);
    });
}

} // namespace
} // namespace app
