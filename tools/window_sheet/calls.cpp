/*
 * Takes pictures of an outgoing call, from the first text to the wait for an image, and of the
 * ways it can end. The test plays the other host: it answers the call with login questions and a
 * session start, or lets the call hear a result, and the viewer's windows react. The first test is
 * one conversation whose steps depend on their order; the second makes a new call for each result.
 */
#include "window_sheet/viewer_windows.h"

namespace app {
namespace {

TEST_F(viewer_windows, way_to_a_session) {
    use_windows([&](test_desktop_t& desktop) {
        test_other_host_t& host = call();
        EXPECT_TRUE(host.hears("call"));
        desktop.wait_for("Connecting...");
        take_picture("connecting");
        // One question is told again and again with a few fields changed. What was set earlier
        // stays set, so the code question at the end still carries the salts, the context and the
        // last flags.
        local::login_question_t question;
        question.flags = peer::login_question_t::user_may_accept;
        host.tell(question);
        desktop.wait_for("Please wait for the remote side to accept your session request.");
        take_picture("waiting for the user");
        // The question before had no salts and showed only the wait for the user. From here on it
        // has them, and the password can be asked for.
        question.salts = blob_alloc(16);
        question.context = blob_alloc(16);
        question.may_remember = true;
        for (const auto& [flags, name] :
             {std::pair(0u, "password"),
              std::pair(uint32_t{peer::login_question_t::user_may_accept}, "or user"),
              std::pair(uint32_t{peer::login_question_t::user_may_accept |
                                 peer::login_question_t::user_could_accept |
                                 peer::login_question_t::user_could_accept_here},
                        "or open window")}) {
            // The flags are replaced, not added up: the first round has none and asks for the
            // password alone, the second lets the user accept as well, the third sets three flags
            // at once.
            question.flags = flags;
            host.tell(question);
            desktop.wait_for("Log in automatically from now on");
            take_picture(std::string("password, ") + name);
        }
        question.kind = local::login_question_t::kind_t::code;
        host.tell(question);
        desktop.wait_for("Two-Factor Authentication");
        take_picture("code");
        local::session_start_t start;
        start.channel_mask = 125; // with the screen
        host.tell(start);
        desktop.wait_for("Waiting for image.");
        take_picture("waiting for the picture");
    });
}

TEST_F(viewer_windows, ends_of_a_session) {
    constexpr result_t ends[] = {result_invalid_address,
                                 result_closed,
                                 result_timeout,
                                 result_relay_offline,
                                 result_client_offline,
                                 result_outgoing_limit_reached,
                                 vorlix_invalid_ver,
                                 vorlix_closed_api,
                                 tramix_auth_failed,
                                 tramix_user_close,
                                 tramix_rejected,
                                 tramix_logon_disabled,
                                 tramix_no_logon_frontend,
                                 tramix_retry_limit_reached,
                                 display_server_not_supported,
                                 tramix_no_capture_permissions,
                                 tramix_two_factor_auth_failed,
                                 tramix_incoming_limit_reached,
                                 tramix_auto_disconnect,
                                 tramix_ipc_error,
                                 tramix_kicked};
    use_windows([&](test_desktop_t& desktop) {
        for (const result_t end : ends) {
            call_and_hear(end);
            // The results show different texts, so there is none to wait for. What they share is
            // that the text of the connecting stage goes away.
            EXPECT_TRUE(eventually([&] { return !desktop.shows("Connecting..."); }));
            take_picture(std::string(end.to_string().view()));
        }
        // This comes after the loop, as the calls there need the network. The result is one that
        // the list has too, but without a service it is told in other words, hence a second
        // picture.
        set_network(nullptr, false);
        call_and_hear(tramix_ipc_error);
        desktop.wait_for("Kelvane not Running");
        take_picture("no service for a call");
    });
}

} // namespace
} // namespace app
