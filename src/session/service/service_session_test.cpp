/*
 * Plays whole sessions between two or more services in one process, with the test itself in the
 * place of the windows: what alice.call(bob) returns speaks as the frontend, what
 * bob.next_process() returns as the backend that the host's service has started. A session gets
 * from the call, by the user's consent or a password, to the admission; the backend answers that
 * with backend_ready, the frontend hears session_start, and forwards then pass from end to end.
 * Setting a process pointer to null closes its link, which to the service is the death of that
 * process. The bodies run on a fiber, as the sessions and the waits need one. Where nothing may
 * happen, a test waits a short time in next_process or receive and expects nothing.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>
#include <thread>

#include "actor/test_run.h"
#include "base/system/clocks.h"
#include "base/test_desktop.h"
#include "protocol/record_bytes.h"
#include "relay/test_relay.h"
#include "security/rights.h"
#include "security/test_installation.h"
#include "security/two_factor.h"
#include "session/service/restart_tokens.h"
#include "session/service/test_calls.h"

namespace app {
namespace {

using fiber::run_in_fiber;
using peer::notice_kind_t;
using kind_t = peer::notice_kind_t;
using step_t = peer::restart_step_t;

// Takes a call with default settings from the question to the end. Bob has no password and nobody
// else vouches for Alice, so his user is asked, and her name is no more than what she claims.
TEST(service_session, begins_when_the_user_accepts) {
    run_in_fiber([] {
        test_service_t alice, bob;
        const auto frontend = alice.call(bob);
        EXPECT_TRUE(frontend->receive<local::host_t>());
        const auto backend = bob.next_process();
        const auto visitor = backend->receive<local::visitor_t>();
        ASSERT_TRUE(visitor);
        EXPECT_TRUE(visitor->is_asked);
        EXPECT_EQ(visitor->viewer.name, "Alice");
        EXPECT_FALSE(visitor->viewer.is_verified);
        // The flag is 1 while a user is being asked besides. On a login screen, where there is
        // nobody to ask, asks_nobody_on_a_login_screen expects 0.
        EXPECT_EQ(frontend->receive<local::login_question_t>()->flags, 1u);

        // Sent before the user has accepted, so it must be dropped and not kept for later. The
        // first forward that the frontend gets below has to be "!picture".
        send_forward(*backend, "!too early");
        accept(*backend);
        const auto admission = begin(*frontend, *backend);
        ASSERT_TRUE(admission);
        EXPECT_EQ(admission->way, connection_trace_kind::user);
        EXPECT_EQ(admission->profile.kind, profile_choice_t::kind_t::plain);

        // A record's first byte is its type. Type 2 is one of those that the services keep to
        // themselves, so it stops at the service, while '!', which is 33, passes. Had this one or
        // the early one got through, the next receive_forward would return it in place of
        // "!picture".
        send_forward(*backend, "\x02 of the services");
        send_forward(*backend, "!picture");
        send_forward(*frontend, "!key");
        EXPECT_EQ(receive_forward(*frontend), "!picture");
        EXPECT_EQ(receive_forward(*backend), "!key");

        // The result travels with the end: what the frontend gives as its reason is what the
        // backend hears, and not a mere broken link.
        frontend->send(local::end_t(tramix_user_close));
        EXPECT_EQ(backend->result(), "tramix_user_close");
    });
}

// The forward goes out right behind backend_ready, on channel 0, and may overtake on the line what
// tells the other service that the session runs. It has to arrive nonetheless, and after
// session_start. Ten rounds give the race more chances to show itself.
TEST(service_session, loses_nothing_that_follows_its_beginning) {
    run_in_fiber([] {
        test_service_t alice, bob;
        for (int i = 0; i < 10; ++i) {
            const auto frontend = alice.call(bob);
            const auto backend = bob.next_process();
            accept(*backend);
            ASSERT_TRUE(backend->receive<local::admission_t>());
            local::backend_ready_t ready;
            ready.program = peer::own_version_record();
            backend->send(ready);
            send_forward(*backend, "!permission", 0); // on the fastest channel
            EXPECT_TRUE(frontend->receive<local::session_start_t>());
            EXPECT_EQ(receive_forward(*frontend, 5000), "!permission");
            frontend->send(local::end_t(tramix_user_close));
            EXPECT_EQ(backend->result(), "tramix_user_close");
        }
    });
}

// A stranger learns nothing of the user; who is in sees whom he sees.
TEST(service_session, shows_the_user_to_whom_he_has_let_in) {
    // The frontend gets a host record twice: one at the start of the call, where the name is still
    // the "-" that user_t begins with, and one with name and picture once the admitted backend has
    // sent them in backend_ready.
    run_in_fiber([] {
        test_service_t alice, bob;
        const auto frontend = alice.call(bob);
        const auto stranger = frontend->receive<local::host_t>();
        ASSERT_TRUE(stranger);
        EXPECT_EQ(stranger->host.name, "-");
        const auto backend = bob.next_process();
        accept(*backend);
        ASSERT_TRUE(backend->receive<local::admission_t>());
        local::backend_ready_t ready;
        ready.name = "Bob";
        ready.picture = blob_t(bytes_of(std::string("PNG")));
        backend->send(ready);
        const auto known = frontend->receive<local::host_t>();
        ASSERT_TRUE(known);
        EXPECT_EQ(known->host.name, "Bob");
        EXPECT_EQ(known->host.picture, ready.picture);
        EXPECT_TRUE(frontend->receive<local::session_start_t>());
    });
}

// Windows lay it out, and each line of a chat's log has it. Where it is "-", they show his address.
TEST(service_session, tidies_what_others_call_themselves) {
    run_in_fiber([] {
        test_service_t alice, bob;
        // In the first name the zero-width space vanishes, the line break becomes U+FFFD, and the
        // rest is cut: 3 letters, the replacement and 96 W make 100 characters, and an ellipsis
        // follows. The others consist of characters that show nothing, such as the Hangul filler
        // or the blank Braille pattern, though not all of them count as spaces. Nothing visible is
        // left of them, so they become "-".
        const std::pair<string_t, string_t> names[] = {
            {"B\u200bob\n" + string_t(200'000, 'W'), "Bob\ufffd" + string_t(96, 'W') + "\u2026"},
            {" ", "-"},
            {"\u200b\ufeff", "-"},
            {"\u3164", "-"},
            {"\u2800", "-"},
            {"\u00ad \u2003", "-"}};
        for (const auto& [name, shown] : names) {
            const auto frontend = alice.call(bob);
            ASSERT_TRUE(frontend->receive<local::host_t>());
            const auto backend = bob.next_process();
            accept(*backend);
            ASSERT_TRUE(backend->receive<local::admission_t>());
            local::backend_ready_t ready;
            ready.name = name;
            backend->send(ready);
            const auto known = frontend->receive<local::host_t>();
            ASSERT_TRUE(known);
            EXPECT_EQ(known->host.name, shown);
            frontend->send(local::end_t(tramix_user_close));
            EXPECT_EQ(backend->result(), "tramix_user_close");
        }
    });
}

// A login by password leaves the viewer with a token, which then opens a second session without
// the password. The last part shows that the token is worth nothing in the hands of another
// caller.
TEST(service_session, begins_with_a_password_and_then_without) {
    run_in_fiber([] {
        // With 2 the user is not asked, so a password or a token is the one way in. That is why
        // is_asked is false further down.
        test_service_t alice, bob("kl.security.interactive_access=2\n"), carol;
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        blob_t kept;
        {
            const auto frontend = alice.call(bob);
            // A wrong password doesn't end the call: the question comes once more, and the right
            // answer to it still counts.
            type_password(*frontend, "sesame");
            const auto question = type_password(*frontend, "secret", true);
            ASSERT_TRUE(question);
            EXPECT_TRUE(question->may_remember);
            const auto backend = bob.next_process();
            EXPECT_FALSE(backend->receive<local::visitor_t>()->is_asked);
            const auto admission = begin(*frontend, *backend);
            ASSERT_TRUE(admission);
            EXPECT_EQ(admission->way, connection_trace_kind::password);
            EXPECT_EQ(admission->profile.name, profile_unattended_access);

            const auto token = frontend->receive<local::keep_token_t>();
            ASSERT_TRUE(token);
            // The token holds 16 bytes of salt and then the seed. The salt picks one digest among
            // those made of the password with the question's salts, and what the viewer keeps is
            // made from that digest and the seed. The password itself isn't needed for the next
            // login.
            const blob_t salt = token->token.slice(0, 16), seed = token->token.slice_from(16);
            kept = peer::remember_token(
                peer::password_digests_t("secret", question->salts).find(salt).bytes(), seed);
            frontend->send(local::end_t(tramix_user_close));
            EXPECT_EQ(backend->result(), "tramix_user_close");
        }
        fiber::fiber_sleep(1000); // the wrong one still counts
        {
            const auto frontend = alice.call(bob);
            // The way is now token instead of password, but the profile is the same: remembering a
            // login gives no other rights than the login itself.
            show_token(*frontend, peer::login_kind_t::remembered, kept);
            const auto backend = bob.next_process();
            const auto admission = begin(*frontend, *backend);
            ASSERT_TRUE(admission);
            EXPECT_EQ(admission->way, connection_trace_kind::token);
            EXPECT_EQ(admission->profile.name, profile_unattended_access);
            frontend->send(local::end_t(tramix_user_close));
            EXPECT_EQ(backend->result(), "tramix_user_close");
        }
        const auto frontend = carol.call(bob); // it is Alice's
        // Three failures end the call with tramix_auth_failed, and no backend has been started for
        // it. The bytes are those that have just worked for Alice, so it is the caller that makes
        // the difference.
        for (int i = 0; i < 3; ++i)
            show_token(*frontend, peer::login_kind_t::remembered, kept);
        EXPECT_EQ(frontend->result(), "tramix_auth_failed");
        EXPECT_FALSE(bob.next_process(1));
    });
}

// Nobody is let in, no backend starts, and the viewer hears why.
TEST(service_session, is_refused_by_the_rules) {
    // Each case is a host whose settings refuse the call at once, before a question is put. The
    // result is compared first; by then a backend would have been started, so a wait of 1 is
    // enough to show that there is none.
    run_in_fiber([] {
        // With 2 there is no password to log in with, and with 1 no window is open. The list "*:"
        // lets nobody in here, since no relay vouches for Alice. The last lines check how values
        // are read: "no" counts as false, and a remark behind a value doesn't hide it, so that a
        // rule written in this way still refuses.
        const struct {
            const char* settings;
            const char* result;
        } cases[] = {
            {"kl.features.accept=false", "tramix_logon_disabled"},
            {"kl.security.login_enabled=false", "tramix_logon_disabled"},
            {"kl.security.interactive_access=2", "tramix_logon_disabled"},
            {"kl.security.interactive_access=1", "tramix_no_logon_frontend"},
            {"kl.security.acl_enabled=true\nkl.security.acl_list=*:", "tramix_acl_denied"},
            {"kl.security.acl_enabled=true # the help desk only", "tramix_acl_denied"},
            {"kl.features.accept=no", "tramix_logon_disabled"},
            {"kl.security.interactive_access=2 # nobody", "tramix_logon_disabled"},
        };
        test_service_t alice;
        for (const auto& c : cases) {
            test_service_t bob(c.settings);
            EXPECT_EQ(alice.call(bob)->result(), c.result) << c.settings;
            EXPECT_FALSE(bob.next_process(1)) << c.settings;
        }
        // The caller's own rules count as well. Carol's service may not call at all, and Dave's
        // may have one call at a time.
        test_service_t bob, carol("kl.features.connect=false"), dave("kl.session.limit_outgoing=1");
        EXPECT_EQ(carol.call(bob)->result(), "result_disabled");
        const auto first = dave.call(bob);
        // Once the host record is here the first call is under way and counts, so the second one
        // exceeds the limit of 1. The first must stay in scope until then, or its place would be
        // free again.
        EXPECT_TRUE(first->receive<local::host_t>());
        EXPECT_EQ(dave.call(bob)->result(), "result_outgoing_limit_reached");
    });
}

// A window doesn't know the number that the login manager has given its user's login session.
TEST(service_session, asks_who_has_a_window_open) {
    // With 1, the user is asked if he has a window open. The window is matched by its user, which
    // is why the login session gets this process's own user id, while its number 5 is told to
    // nobody.
    run_in_fiber([] {
        const test_screen_t screen({.number = 5, .user_id = getuid()});
        test_service_t alice, bob("kl.security.interactive_access=1");
        std::optional<test_client_t> window;
        // Both halves of the greeting are in this process: the client says hello on a thread while
        // the fiber accepts and greets it. The window is declared before the thread, so the thread
        // is joined before the window is destroyed.
        const std::jthread opens([&, folder = bob.folder()] {
            window.emplace(folder);
            window->hello(ipc::role_t::frontend);
        });
        EXPECT_TRUE(fiber::fiber_wait_for<vorlix::accept_msg_t>(bob.processes()).message);
        const auto link = bob.processes().accept();
        EXPECT_TRUE(bob.processes().greet(link));
        const auto frontend = alice.call(bob);
        EXPECT_TRUE(bob.next_process());
    });
}

// A refusal closes the door to that caller for a while, and longer the next time. The test
// dismisses her twice, and then calls within the second, longer pause.
TEST(service_session, is_refused_by_the_user) {
    run_in_fiber([] {
        test_service_t alice, bob;
        const auto dismiss = [&] {
            const auto frontend = alice.call(bob);
            const auto backend = bob.next_process();
            EXPECT_TRUE(backend->receive<local::visitor_t>());
            // The first question is still open at this point. A second call doesn't wait in line
            // behind it but is told that the user is busy.
            EXPECT_EQ(alice.call(bob)->result(), "tramix_user_busy") << "one question at a time";

            backend->send(local::end_t(tramix_rejected));
            EXPECT_EQ(frontend->result(), "tramix_rejected");
        };
        dismiss(); // gives him his peace for a second, and a busy machine is slower. The next time it is ten
        fiber::fiber_sleep(1000);
        dismiss();
        EXPECT_EQ(alice.call(bob)->result(), "tramix_retry_limit_reached") << "no second one at once";
    });
}

// Tells whether the child was ended by SIGKILL, without reaping it: WNOWAIT leaves it to its
// owner, so this can be asked repeatedly. With WNOHANG, waitid also returns 0 for a child that
// still runs; the zeroed siginfo_t then keeps si_status at 0, and the answer is no.
bool is_killed(const child_process_t& process) {
    siginfo_t end{};
    return waitid(P_PID, process.pid(), &end, WEXITED | WNOHANG | WNOWAIT) == 0 && end.si_status == SIGKILL;
}

// The backend connects and then says nothing, as one that hangs. After its patience the session
// kills the process and has a second one ask the user.
TEST(service_session, has_another_backend_ask_when_one_hangs) {
    // Started before the fibers are. It does nothing but wait for a signal, and its pid is given
    // out below as that of the backend, so that there is a real process to kill.
    const child_process_t hanging([] {
        pause();
        return 0;
    });
    run_in_fiber([&] {
        test_service_t alice, bob;
        bob.patience = 500;
        bob.backend_pid = hanging.pid();
        const auto frontend = alice.call(bob);
        auto backend = bob.next_process();
        EXPECT_TRUE(vorlix::comes_true([&] { return is_killed(hanging); }));
        // The second backend must not go by the pid of the child that was just killed.
        bob.backend_pid = 0;
        backend = nullptr; // as its end closes the link
        backend = bob.next_process();
        // A record from the backend is a sign of life, after which the limit no longer applies.
        // The wait of 1000 is twice the patience of 500: if the limit still ran, a third backend
        // would be asked for within it.
        backend->send(local::permissions_t()); // it asks, and the user takes his time
        EXPECT_FALSE(bob.next_process(1000));
        accept(*backend);
        EXPECT_TRUE(begin(*frontend, *backend));
    });
}

// The session is told to end, but the backend's link stays open since session.backend is still
// held. When the patience is used up, the service kills the process instead of waiting for good.
TEST(service_session, kills_a_backend_that_hangs_at_the_end) {
    const child_process_t hanging([] {
        pause();
        return 0;
    });
    run_in_fiber([&] {
        test_service_t alice, bob;
        bob.backend_pid = hanging.pid();
        const accepted_session_t session(alice, bob);
        // Shortened only now, so that the beginning of the session had the usual time and it is
        // the end that runs out of it.
        bob.patience = 500;
        session.frontend->send(local::end_t(tramix_user_close));
        EXPECT_TRUE(vorlix::comes_true([&] { return is_killed(hanging); }));
    });
}

// What a subject of the session knows in the host's service.
struct known_t {
    // As of the last call of on_rights_changed; false until there has been one.
    bool may_tunnel = false;
    // Set when the feature is destroyed, which happens with the session that owns it. It stays
    // set, even if another session of the same host follows.
    bool is_over = false;
};
// A feature with no work of its own, put into the host's session to look on from inside. It is
// registered for tcp_tunnel and writes into a known_t of the test, which therefore has to outlive
// the session.
class witness_t final : public service_feature_t {
public:
    witness_t(const service_line_t& line, known_t& known)
        : service_feature_t({permission_id_t::tcp_tunnel}), line_(line), known_(known) {}
    ~witness_t() override { known_.is_over = true; }
    // The session calls this on its features whenever the rights change. The state is read from
    // the line each time rather than passed along, so what is noted is what the session itself
    // goes by.
    void on_rights_changed() override {
        known_.may_tunnel = line_.rights().state(permission_id_t::tcp_tunnel).is_allowed();
    }

private:
    const service_line_t& line_;
    known_t& known_;
};
// To be called before the call is made, since a session gets its features from the makers. The
// lambda keeps a reference to known: declare that before the service, as the tests below do.
void watch(test_service_t& host, known_t& known) {
    host.feature_makers.push_back(
        [&known](service_line_t& line) { return std::make_unique<witness_t>(line, known); });
}

// It was for the viewer, who has just gone.
TEST(service_session, kills_no_backend_that_has_much_to_say_at_the_end) {
    // The backend is alive and leaves in good order, but it still has much to say to a viewer who
    // no longer listens. The session has to read and discard that, or else it wouldn't get to the
    // end of the link and would take the backend for one that hangs.
    const child_process_t busy([] {
        pause();
        return 0;
    });
    run_in_fiber([&] {
        known_t known;
        test_service_t alice, bob;
        watch(bob, known);
        bob.backend_pid = busy.pid();
        accepted_session_t session(alice, bob);
        // Long enough that the limit doesn't run out while the output drains. A kill would then
        // come from a mistake about the link and not from a slow machine.
        bob.patience = 10000;
        session.frontend->send(local::end_t(tramix_user_close));
        EXPECT_EQ(session.backend->result(), "tramix_user_close");
        // 15 records of 100,000 bytes are 1.5 MB. If nobody read them, pending_output would stay
        // above 0 and the check below would fail.
        for (int i = 0; i < 15; ++i) // more than the service reads ahead
            send_forward(*session.backend, std::string(100000, 'x'));
        EXPECT_TRUE(vorlix::comes_true([&] { return session.backend->port().pending_output() == 0; }));
        session.backend = nullptr;
        EXPECT_TRUE(vorlix::comes_true([&] { return known.is_over; }));
        EXPECT_FALSE(is_killed(busy));
    });
}

// Sends until nothing has left for a while. Returns how many records.
uint32_t fill_line(test_process_t& sender, uint32_t size) {
    // Gives the port one record at a time, the next when the last has left. A record that doesn't
    // leave is looked at again every 10 ms, and after 20 looks in a row, about 200 ms, the line
    // counts as full. Each record that leaves starts the count anew. The result includes the last
    // one, which is still waiting. Records begin with '!' and their number, so a reader can check
    // that none is missing or out of order.
    uint32_t sent = 0;
    for (uint32_t idle = 0; idle < 20;) {
        if (sender.port().pending_output() > 0) {
            ++idle;
            fiber::fiber_sleep(10);
            continue;
        }
        idle = 0;
        send_forward(sender, "!" + std::to_string(sent++) + std::string(size, 'x'), 3);
    }
    return sent;
}

// He lets so much wait that nothing else gets through, or so he hopes.
TEST(service_session, obeys_the_user_whose_viewer_does_not_read) {
    // With the line full, the session stops passing on what the backend says. What is meant for
    // the service itself, the rights and the end, still has to be heard at once, or a viewer could
    // keep his rights by not reading.
    run_in_fiber([] {
        known_t known;
        test_service_t alice, bob;
        watch(bob, known);
        accepted_session_t session(alice, bob, {permission_id_t::tcp_tunnel, permission_id_t::input});
        EXPECT_TRUE(known.may_tunnel);
        fill_line(*session.backend, 200000);
        EXPECT_TRUE(known.may_tunnel);
        // Empty permissions take all rights back. The record comes after those that wait in the
        // backend's port, and has to be acted on though the viewer reads none of them.
        session.backend->send(local::permissions_t());
        EXPECT_TRUE(vorlix::comes_true([&] { return !known.may_tunnel; }));

        // The end and the closed link follow each other closely. If the session noticed the link
        // first, it would take this for a crash and start another backend. The wait stops at
        // whichever comes first, and the check after it tells which one it was.
        session.backend->send(local::end_t(tramix_user_close));
        session.backend = nullptr;
        EXPECT_TRUE(vorlix::comes_true([&] { return known.is_over || bob.next_process(1); }));
        EXPECT_TRUE(known.is_over) << "he is in again";
    });
}

// He ends the session, and locks his screen: the login screen takes its place.
TEST(service_session, obeys_the_user_who_leaves_though_his_viewer_does_not_read) {
    // Here the temptation to go on is greater than in the test before: a new login session
    // appears, and a session whose backend is lost normally follows the screen there.
    run_in_fiber([] {
        const test_screen_t screen({.number = 5, .user_id = getuid()});
        known_t known;
        test_service_t alice, bob;
        watch(bob, known);
        accepted_session_t session(alice, bob, {permission_id_t::tcp_tunnel, permission_id_t::input});
        fill_line(*session.backend, 200000);
        session.backend->send(local::end_t(tramix_user_close));
        // Waits until the end has been acted on while the link is still open. The order matters:
        // only then do the login session change and the link close, so a session that had missed
        // the end would now ask for a backend for number 6.
        EXPECT_TRUE(vorlix::comes_true([&] { return !known.may_tunnel || known.is_over; }));
        login_session_set(login_session_t{.number = 6, .user_id = getuid()});
        session.backend = nullptr;
        EXPECT_TRUE(vorlix::comes_true([&] { return known.is_over || bob.next_process(1); }));
        EXPECT_TRUE(known.is_over) << "the viewer is in again";
    });
}

// The lock belongs to the caller and not to the call. Hanging up doesn't shake it off, and a call
// opened beforehand doesn't get round it.
TEST(service_session, counts_a_wrong_password_although_the_viewer_hangs_up) {
    run_in_fiber([] {
        test_service_t alice, bob("kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        // The next question shows that the wrong password has been judged. Then first goes out of
        // scope, which hangs up.
        const auto fail = [&] {
            const auto first = alice.call(bob);
            type_password(*first, "sesame");
            EXPECT_TRUE(first->receive<local::login_question_t>());
        };
        fail(); // locks her out for a second, and a busy machine is slower. The next time it is ten
        fiber::fiber_sleep(1000);
        // Opened between the two failures, when the first lock of a second is over. By the time
        // its right password arrives, the second failure has locked her out for ten, so the answer
        // is refused although the question was put earlier.
        const auto second = alice.call(bob);
        EXPECT_TRUE(second->receive<local::host_t>());
        fail();
        type_password(*second, "secret");
        EXPECT_EQ(second->result(), "tramix_retry_limit_reached");
        EXPECT_EQ(alice.call(bob)->result(), "tramix_retry_limit_reached");
        EXPECT_FALSE(bob.next_process(1));
    });
}

// With a key stored, a right password or the user's consent is only the first half: a code is
// asked for before the backend is admitted, and a code counts once.
TEST(service_session, asks_for_a_code_where_there_is_a_key) {
    run_in_fiber([] {
        test_service_t alice, bob("kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        ASSERT_TRUE(two_factor_key_store(bob.settings(), two_factor_key_generate()));
        // Gets a call as far as the question for the code, and returns it in that state. No
        // backend has been started by then, as the login isn't complete.
        const auto ask = [&] {
            auto frontend = alice.call(bob);
            type_password(*frontend, "secret");
            const auto question = frontend->receive<local::login_question_t>();
            EXPECT_TRUE(question && question->kind == local::login_question_t::kind_t::code);
            EXPECT_FALSE(bob.next_process(1));
            return frontend;
        };
        local::code_answer_t answer;
        const auto frontend = ask();
        answer.code = two_factor_codes(bob.settings(), wall_clock_us()).at(1);
        frontend->send(answer);
        const auto backend = bob.next_process();
        EXPECT_TRUE(begin(*frontend, *backend));

        // Also of whom the user accepts.
        ASSERT_TRUE(bob.settings().write(layer_id_t::system, "kl.security.interactive_access", "0"));
        const auto guest = alice.call(bob);
        const auto asked = bob.next_process();
        accept(*asked);
        // The first question is the one for a password, which stands beside the question to the
        // user. The second follows his consent and asks for the code. Until that is answered the
        // backend isn't admitted.
        EXPECT_TRUE(guest->receive<local::login_question_t>());
        EXPECT_EQ(guest->receive<local::login_question_t>()->kind, local::login_question_t::kind_t::code);
        EXPECT_FALSE(asked->receive<local::admission_t>(1));
        // The code at(1) has been used up by the first login, so this one takes the next in the
        // list. std::exchange puts it into the answer and keeps the old one to try again below.
        const string_t used =
            std::exchange(answer.code, two_factor_codes(bob.settings(), wall_clock_us()).at(2));
        guest->send(answer);
        EXPECT_EQ(begin(*guest, *asked)->way, connection_trace_kind::user);
        ASSERT_TRUE(bob.settings().write(layer_id_t::system, "kl.security.interactive_access", "2"));

        // One code that has been used and one that is too short. Either ends the call at the first
        // try, whereas a wrong password brings the question once more. The pause lets the lock of
        // a second pass before the next call.
        for (const string_t& wrong : {used, string_t("12345")}) { // each is good once
            const auto other = ask();
            answer.code = wrong;
            other->send(answer);
            EXPECT_EQ(other->result(), "tramix_two_factor_auth_failed");
            fiber::fiber_sleep(1000);
        }
    });
}

// An authenticator is a phone, whose clock is right. That of the host isn't: it takes the relay's time.
TEST(service_session, takes_codes_though_its_clock_is_wrong) {
    // The relay is told to be 600 seconds ahead of this machine, on whose clock Bob's service
    // runs. Codes made for the relay's time have to be good, and those for the local time not.
    const scratch_dir_t folder;
    vorlix::relay_process_t relay(folder / "relay");
    write_file(folder / "relay/clock", "600\n");
    run_in_fiber([&] {
        test_service_t alice, bob(relay.settings() + "kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        ASSERT_TRUE(two_factor_key_store(bob.settings(), two_factor_key_generate()));
        ASSERT_TRUE(vorlix::comes_online(bob.node()));
        // Logs in with the code for lead_s seconds from now, and says whether the session ran and
        // ended as it should. A space goes in after the third digit, as people type what a phone
        // shows: 123456 is sent as "123 456".
        const auto try_code = [&](int64_t lead_s, uint32_t ms = enough_time) {
            const auto frontend = alice.call(bob);
            type_password(*frontend, "secret");
            EXPECT_TRUE(frontend->receive<local::login_question_t>());
            local::code_answer_t answer;
            // The clock counts microseconds, so a lead of 600 seconds adds 600,000,000.
            const uint64_t time = wall_clock_us() + static_cast<uint64_t>(lead_s * 1'000'000);
            answer.code = two_factor_codes(bob.settings(), time).at(1);
            answer.code = string_t(answer.code.view().substr(0, 3)) + " " + answer.code.view().substr(3);
            frontend->send(answer);
            const auto backend = bob.next_process(ms);
            const bool is_in = backend && begin(*frontend, *backend);
            frontend->send(local::end_t(tramix_user_close));
            return is_in && backend->result() == "tramix_user_close";
        };
        // Bob must have been online before this, since it is from the relay that he has the time.
        // The second try uses a lead of 630 because the code for 600 is spent, and 30 seconds
        // later there is another. The last is for the local clock, ten minutes off, and waits 2000
        // for a backend that must not come.
        EXPECT_TRUE(try_code(600));
        relay.kill(); // what it has told still counts
        EXPECT_TRUE(try_code(630));
        EXPECT_FALSE(try_code(0, 2000));
    });
}

// Two ways to lose an end. A frontend that dies is reported to the other computer as
// tramix_ipc_error. A service that ends its sessions says tramix_quit to its own frontend and,
// over the line, to the backend at Bob's.
TEST(service_session, tells_the_others_who_has_died) {
    run_in_fiber([] {
        test_service_t alice, bob;
        accepted_session_t first(alice, bob);
        first.frontend = nullptr;
        EXPECT_EQ(first.backend->result(), "tramix_ipc_error");

        accepted_session_t second(alice, bob);
        alice.end_sessions();
        EXPECT_EQ(second.frontend->result(), "tramix_quit");
        EXPECT_EQ(second.backend->result(), "tramix_quit");
    });
}

// A backend takes its time to give the desktop back. With twenty of them, the service would need half a
// minute to end.
TEST(service_session, ends_without_waiting_for_the_one_before) {
    // The three backends keep their links open until sessions.clear(). If the service ended its
    // sessions one after the other, the second backend would hear nothing before the first had
    // gone, and the loop would fail.
    run_in_fiber([] {
        test_service_t alice, bob;
        std::vector<std::unique_ptr<accepted_session_t>> sessions;
        for (int i = 0; i < 3; ++i)
            sessions.push_back(std::make_unique<accepted_session_t>(alice, bob));
        // On a fiber of its own, as end_sessions returns when the sessions are over, and that
        // takes the backends, which are let go further down.
        const auto end = fiber::fiber_spawn([&] { bob.end_sessions(); });
        for (const auto& session : sessions)
            EXPECT_EQ(session->backend->result(), "tramix_quit");
        sessions.clear();
        end->watch();
        EXPECT_TRUE(fiber::fiber_wait_for<fiber::quit_info_msg_t>(*end).message);
    });
}

// The session is waiting for a backend that is slow to come when the service is told to end. It
// must not take the missing backend for a failure and ask for another, so the count stays at 1.
TEST(service_session, looks_for_no_backend_once_it_is_to_end) {
    run_in_fiber([] {
        test_service_t alice, bob;
        bob.patience = 3000;
        bob.is_slow = true;
        const auto frontend = alice.call(bob);
        EXPECT_TRUE(vorlix::comes_true([&] { return bob.wanted_backends == 1; }));
        bob.end_sessions();
        EXPECT_EQ(bob.wanted_backends, 1u);
    });
}

// A backend that dies in a running session is replaced once, and the viewer is told of the break
// and of the return. The second death ends the session with tramix_ipc_error.
TEST(service_session, goes_on_with_a_second_backend_but_with_no_third) {
    run_in_fiber([] {
        test_service_t alice, bob;
        accepted_session_t session(alice, bob, {permission_id_t::input});
        session.backend = nullptr;
        auto event = session.frontend->receive<local::notice_t>();
        ASSERT_TRUE(event);
        EXPECT_EQ(event->kind, notice_kind_t::display_restarts);

        session.backend = bob.next_process();
        event = session.frontend->receive<local::notice_t>();
        ASSERT_TRUE(event);
        EXPECT_EQ(event->kind, notice_kind_t::display_is_back);
        // The frontend says that it is ready to go on, and the new backend is then admitted
        // without a question: the user has consented to this session before. It gets the rights as
        // they were, marked as restored, so that it doesn't start from its defaults.
        session.frontend->send(local::notice_t(kind_t::go_on));
        EXPECT_FALSE(session.backend->receive<local::visitor_t>()->is_asked);
        EXPECT_TRUE(session.backend->receive<local::admission_t>());
        const auto permissions = session.backend->receive<local::permissions_t>();
        ASSERT_TRUE(permissions);
        EXPECT_EQ(permissions->reason, local::permissions_t::reason_t::restored);
        EXPECT_TRUE(permissions->states[permission_id_t::input].is_allowed());
        session.backend->send(local::backend_ready_t());
        send_forward(*session.backend, "!picture");
        EXPECT_EQ(receive_forward(*session.frontend), "!picture");

        session.backend = nullptr;
        EXPECT_EQ(session.frontend->result(), "tramix_ipc_error");
        EXPECT_FALSE(bob.next_process(1));
    });
}

// The same allowance at the beginning. One backend that dies before it connects uses up the spare,
// so when the second one dies later there is no third.
TEST(service_session, begins_with_the_second_backend_but_with_no_third) {
    run_in_fiber([] {
        test_service_t alice, bob("kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        bob.dead_backends = 1;
        auto frontend = alice.call(bob);
        type_password(*frontend, "secret");
        auto backend = bob.next_process();
        ASSERT_TRUE(backend);
        EXPECT_TRUE(begin(*frontend, *backend));
        backend = nullptr;
        EXPECT_EQ(frontend->result(), "tramix_ipc_error");

        // Now both die at the start. That dead_backends is 0 afterwards shows that two were tried.
        bob.dead_backends = 2;
        frontend = alice.call(bob);
        type_password(*frontend, "secret");
        EXPECT_EQ(frontend->result(), "tramix_ipc_error");
        EXPECT_EQ(bob.dead_backends, 0u);
    });
}

// A backend that goes because its login session has ended isn't one that crashed. Three moves, to
// 6, 7 and 8, would exceed the allowance of one replacement if they counted.
TEST(service_session, moves_to_the_next_login_session) {
    run_in_fiber([] {
        const test_screen_t screen({.number = 5, .user_id = 1000});
        test_service_t alice, bob;
        accepted_session_t session(alice, bob);
        for (uint32_t next = 6; next < 9; ++next) { // more often than a backend may die
            // Nobody is at the screen for the moment. The session waits, and asks for a backend
            // when there is a login session again.
            login_session_set({});
            session.backend = nullptr;
            EXPECT_FALSE(bob.next_process(50));
            login_session_set(login_session_t{.number = next, .user_id = 1000});
            session.backend = bob.next_process();
            ASSERT_TRUE(session.backend);
            session.frontend->send(local::notice_t(kind_t::go_on));
            ASSERT_TRUE(session.backend->receive<local::admission_t>());
            session.backend->send(local::backend_ready_t());
            send_forward(*session.backend, "!picture");
            EXPECT_EQ(receive_forward(*session.frontend), "!picture");
        }
    });
}

// Else the viewer would read what he writes under the name of who was there before.
TEST(service_session, names_the_user_who_has_come_to_the_screen) {
    // The viewer has to be told anew who he is dealing with once the screen has another user. The
    // name and the program come from the new backend's backend_ready.
    run_in_fiber([] {
        const test_screen_t screen({.number = 5, .user_id = 1000});
        test_service_t alice, bob;
        accepted_session_t session(alice, bob);
        login_session_set({});
        session.backend = nullptr;
        login_session_set(login_session_t{.number = 6, .user_id = 1000});
        session.backend = bob.next_process();
        ASSERT_TRUE(session.backend);
        session.frontend->send(local::notice_t(kind_t::go_on));
        ASSERT_TRUE(session.backend->receive<local::admission_t>());
        local::backend_ready_t ready;
        ready.name = "Ben";
        ready.program.capabilities = peer::capability_flags_t::of(peer::capability_t::filetransfer_server);
        session.backend->send(ready);
        string_t name;
        // Host records with the former name may still be in the queue, so they are read until the
        // new name turns up.
        while (name != "Ben") {
            const auto known = session.frontend->receive<local::host_t>();
            ASSERT_TRUE(known);
            name = known->host.name;
        }
        // One more record follows the first with the new name, and this one has to have both the
        // name and what the new program can do.
        const auto known = session.frontend->receive<local::host_t>();
        ASSERT_TRUE(known);
        EXPECT_EQ(known->host.name, "Ben");
        EXPECT_EQ(known->program, ready.program);
    });
}

// logind tells of him, and of his display, before his X server is there.
TEST(service_session, waits_for_the_desktop_of_who_has_just_logged_in) {
    // The login session already names the display ":0", yet the backend has to wait until a
    // program runs there. A sleep with the right environment stands for the first program of the
    // desktop.
    run_in_fiber([] {
        const test_screen_t screen({.number = 5, .user_id = getuid()});
        test_service_t alice, bob;
        accepted_session_t session(alice, bob);
        // The own pid serves as the id of the login session. That makes it hardly possible that
        // another program on the machine has the same one in its environment.
        const std::string id = std::to_string(getpid());
        login_session_set(login_session_t{
            .number = 6, .user_id = getuid(), .display = ":0", .seat = "seat0", .id = id.c_str()});
        session.backend = nullptr;
        EXPECT_FALSE(bob.next_process(300));
        const child_process_t program =
            start_program({.arguments = {"sleep", "1000"},
                           .environment = {"DISPLAY=:0", "XDG_SEAT=seat0", "XDG_SESSION_ID=" + id}});
        EXPECT_TRUE(bob.next_process());
    });
}

// The login session is a text console, and stays one in its type, even when its user starts an X
// server from the shell. What shows the desktop is a program of that session with a DISPLAY.
TEST(service_session, waits_for_who_starts_x_from_a_console) {
    run_in_fiber([] {
        const std::string id = std::to_string(getpid());
        const auto start = [&](const char* display) {
            return start_program({.arguments = {"sleep", "1000"},
                                  .environment = {std::string("DISPLAY=") + display,
                                                  "WAYLAND_DISPLAY=",
                                                  "XDG_SESSION_TYPE=tty",
                                                  "XDG_SEAT=seat0",
                                                  "XDG_SESSION_ID=" + id}});
        };
        // The shell is there from the beginning, with DISPLAY empty. It belongs to the login
        // session, but must not be taken for a sign of a desktop, so no backend comes within 300.
        const child_process_t shell = start("");
        const test_screen_t screen(
            {.number = 5, .user_id = getuid(), .seat = "seat0", .id = id.c_str(), .is_x11 = false});
        test_service_t alice, bob;
        const auto frontend = alice.call(bob);
        EXPECT_FALSE(bob.next_process(300));
        const child_process_t program = start(":0");
        EXPECT_TRUE(bob.next_process());
    });
}

// A login screen has no user who could consent. Without a password the call is refused, and with
// one the backend starts after the proof and not before it, as it would have nothing to ask.
TEST(service_session, asks_nobody_on_a_login_screen) {
    run_in_fiber([] {
        const test_screen_t screen({.number = 5, .user_id = 100, .is_login_screen = true});
        test_service_t alice, bob;
        EXPECT_EQ(alice.call(bob)->result(), "tramix_logon_disabled");

        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        auto frontend = alice.call(bob);
        EXPECT_TRUE(frontend->receive<local::host_t>());
        EXPECT_FALSE(bob.next_process(50));
        EXPECT_EQ(type_password(*frontend, "secret")->flags, 0u);
        const auto backend = bob.next_process();
        EXPECT_TRUE(begin(*frontend, *backend));

        // A user has logged in, but on Wayland, as the environment of his program says. There is
        // no backend for that display server, so the caller hears the reason instead of waiting.
        const std::string id = std::to_string(getpid());
        const child_process_t program = start_program(
            {.arguments = {"sleep", "1000"},
             .environment = {"XDG_SESSION_TYPE=wayland", "XDG_SEAT=seat0", "XDG_SESSION_ID=" + id}});
        login_session_set(login_session_t{
            .number = 6, .user_id = getuid(), .seat = "seat0", .id = id.c_str(), .is_x11 = false});
        EXPECT_EQ(alice.call(bob)->result(), "display_server_not_supported");
    });
}

// The members keep their names while the roles change: session.frontend is Alice's process
// throughout and session.backend is Bob's. After the first switch Bob's is the viewer's window, so
// begin takes them the other way round.
TEST(service_session, switches_its_sides_and_back) {
    run_in_fiber([] {
        test_service_t alice, bob;
        accepted_session_t session(alice, bob, {permission_id_t::input});

        // Alice is seen now, with what her own rules grant.
        session.frontend->send(local::notice_t(kind_t::switch_sides));
        // Both old processes are let go with the same result, and each service starts one of the
        // other kind for the same session.
        EXPECT_EQ(session.backend->result(), "tramix_switched_sides");
        session.backend = bob.next_process();
        EXPECT_FALSE(bob.is_window_asked_for);
        EXPECT_EQ(session.frontend->result(), "tramix_switched_sides");
        session.frontend = alice.next_process();
        // Alice has switched the sides herself, so her own user isn't asked. What Bob may do comes
        // from her default profile and not from what he had granted her.
        EXPECT_FALSE(session.frontend->receive<local::visitor_t>()->is_asked);
        auto admission = begin(*session.backend, *session.frontend);
        ASSERT_TRUE(admission);
        EXPECT_EQ(admission->way, connection_trace_kind::user_switch);
        EXPECT_EQ(admission->profile.name, profile_default);

        // Bob is seen again, with what he has granted before.
        session.frontend->send(local::notice_t(kind_t::switch_back));
        const auto event = session.backend->receive<local::notice_t>();
        ASSERT_TRUE(event);
        EXPECT_EQ(event->kind, notice_kind_t::switch_back);
        session.backend->send(local::notice_t(kind_t::switch_sides));
        session.frontend = alice.next_process();
        EXPECT_TRUE(alice.is_window_asked_for);
        session.backend = bob.next_process();
        admission = begin(*session.frontend, *session.backend);
        ASSERT_TRUE(admission);
        // The rights that Bob gave at the start, input alone, were kept through both switches.
        // Without that she would come back with his default profile, or with everything.
        EXPECT_TRUE(admission->profile.profile.has(permission_id_t::input));
        EXPECT_FALSE(admission->profile.profile.has(permission_id_t::audio));
        send_forward(*session.backend, "!picture");
        EXPECT_EQ(receive_forward(*session.frontend), "!picture");
    });
}

// She has them switched before Bob's backend has said what she may do.
TEST(service_session, gives_who_comes_back_no_more_than_the_password_does) {
    // As the backend has reported no rights before the first switch, there are none to restore.
    // The session then falls back on the profile of the password login, where audio is granted and
    // input is not, and doesn't take the lack of a report for a lack of limits.
    run_in_fiber([] {
        test_service_t alice, bob("kl.security.permission_profiles._unattended_access.permissions.audio=1\n");
        proven_session_t session(alice, bob);
        session.frontend->send(local::notice_t(kind_t::switch_sides));
        session.backend = bob.next_process();
        session.frontend = alice.next_process();
        ASSERT_TRUE(begin(*session.backend, *session.frontend));
        session.frontend->send(local::notice_t(kind_t::switch_back));
        ASSERT_TRUE(session.backend->receive<local::notice_t>());
        session.backend->send(local::notice_t(kind_t::switch_sides));
        session.frontend = alice.next_process();
        session.backend = bob.next_process();
        const auto admission = begin(*session.frontend, *session.backend);
        ASSERT_TRUE(admission);
        EXPECT_EQ(admission->profile.kind, profile_choice_t::kind_t::whole);
        EXPECT_TRUE(admission->profile.profile.has(permission_id_t::audio));
        EXPECT_FALSE(admission->profile.profile.has(permission_id_t::input));
    });
}

// Her window has covered the screen until something follows.
TEST(service_session, tells_when_the_sides_can_not_be_switched) {
    // Alice can't be seen in either case: closed takes no calls, and full has its one place for
    // incoming sessions taken by Carol's. The frontend gets switch_sides back as the sign that
    // nothing came of it.
    run_in_fiber([] {
        test_service_t carol, closed("kl.features.accept=false"), full("kl.session.limit_incoming=1");
        // Has to live until the end of the test, as it holds the one place that full has.
        const accepted_session_t seen(carol, full);
        for (test_service_t* const alice : {&closed, &full}) {
            test_service_t bob;
            accepted_session_t session(*alice, bob, {permission_id_t::input});
            session.frontend->send(local::notice_t(kind_t::switch_sides));
            const auto told = session.frontend->receive<local::notice_t>();
            ASSERT_TRUE(told);
            EXPECT_EQ(told->kind, notice_kind_t::switch_sides);
        }
    });
}

// As older viewers offer it. Bob would get her files, and she thinks that he sees her screen.
TEST(service_session, switches_no_sides_where_it_is_for_files) {
    // The channel mask 2 asks for files and nothing else. A switch is ignored for such a session,
    // so no viewer's window is started at Bob's within 300.
    run_in_fiber([] {
        test_service_t alice, bob;
        constexpr uint32_t only_files = 2;
        const auto frontend = alice.call(bob.address(), only_files);
        const auto backend = bob.next_process();
        accept(*backend);
        ASSERT_TRUE(begin(*frontend, *backend));
        frontend->send(local::notice_t(kind_t::switch_sides));
        EXPECT_FALSE(bob.next_process(300));
    });
}

// Not for a moment: her window has yet to say what Bob may do.
TEST(service_session, gives_the_new_viewer_none_of_the_rights_that_the_other_had) {
    // Both services have seen Bob grant the restart right to Alice. When the roles change, this
    // must not be read as Alice's grant to Bob.
    run_in_fiber([] {
        test_service_t alice, bob;
        accepted_session_t session(alice, bob, {permission_id_t::restart});
        peer::permission_t told;
        told.feature = right_of(permission_id_t::restart).code;
        told.state.set_allowed(true);
        const blob_t record = record_bytes(told);
        // The record that tells a viewer of a right, as it goes over the line. Waiting for it at
        // the frontend makes sure that Alice's service has passed it on, and so has had the chance
        // to note the right, before the sides are switched.
        send_forward(*session.backend, std::string(text_of(record)), 0);
        EXPECT_EQ(receive_forward(*session.frontend), text_of(record));

        session.frontend->send(local::notice_t(kind_t::switch_sides));
        const auto bobs_window = bob.next_process(), alices_backend = alice.next_process();
        ASSERT_TRUE(begin(*bobs_window, *alices_backend));
        // Alice's service now has to answer that this isn't allowed. It is sent right after the
        // beginning, before a backend has reported rights.
        bobs_window->send(local::restart_t(step_t::give_token));
        const auto answer = bobs_window->receive<local::restart_t>();
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->step, step_t::not_allowed);
    });
}

// She may see his texts and not his files, and has him look at her screen, unasked.
TEST(service_session, keeps_from_a_viewer_what_he_was_not_granted_when_he_switches_the_sides) {
    // Alice was allowed the clipboard but not files. As the host she would receive what Bob
    // copies, so session_start tells his window what to hold back: texts may go, which leaves
    // keeps_clipboard false, and copied files stay.
    run_in_fiber([] {
        test_service_t alice, bob;
        accepted_session_t session(alice, bob, {permission_id_t::clipboard});
        session.frontend->send(local::notice_t(kind_t::switch_sides));
        const auto bobs_window = bob.next_process(), alices_backend = alice.next_process();
        ASSERT_TRUE(alices_backend->receive<local::admission_t>());
        local::backend_ready_t ready;
        ready.program = peer::own_version_record();
        alices_backend->send(ready);
        const auto start = bobs_window->receive<local::session_start_t>();
        ASSERT_TRUE(start);
        EXPECT_FALSE(start->keeps_clipboard);
        EXPECT_TRUE(start->keeps_copied_files);
    });
}

// She has called for all there is, has him look at her screen, and would be in his network.
TEST(service_session, begins_no_vpn_when_the_other_one_switches_the_sides) {
    // The new viewer starts with the channels that the old one had asked for, less the VPN, which
    // Bob never chose.
    run_in_fiber([] {
        test_service_t alice, bob;
        // Gives Bob's computer the ability to have a VPN. Without it the channel would be missing
        // for that reason, and the last check would prove nothing.
        bob.feature_makers.push_back([](service_line_t&) {
            return std::make_unique<service_feature_t>(std::vector{permission_id_t::vpn});
        });
        constexpr uint32_t all_channels = 255;
        const auto frontend = alice.call(bob.address(), all_channels);
        const auto backend = bob.next_process();
        accept(*backend);
        ASSERT_TRUE(begin(*frontend, *backend));
        frontend->send(local::notice_t(kind_t::switch_sides));
        const auto bobs_window = bob.next_process(), alices_backend = alice.next_process();
        ASSERT_TRUE(alices_backend->receive<local::admission_t>());
        alices_backend->send(local::backend_ready_t());
        const auto start = bobs_window->receive<local::session_start_t>();
        ASSERT_TRUE(start);
        EXPECT_TRUE(peer::has_channel(start->channel_mask, peer::session_channel_bit_t::tramix));
        EXPECT_FALSE(peer::has_channel(start->channel_mask, peer::session_channel_bit_t::vpn));
    });
}

// There has been no switch, so a host's switch_back has nothing to go back to. It is dropped
// without a word to the viewer, and the session goes on.
TEST(service_session, shows_no_screen_to_a_host_who_asks_for_it) {
    run_in_fiber([] {
        test_service_t alice, bob;
        accepted_session_t session(alice, bob);
        session.backend->send(local::notice_t(kind_t::switch_back));
        // Sent behind the notice on the same link. When it has arrived the notice has been dealt
        // with, so a wait of 1 is enough to show that it was not passed on.
        send_forward(*session.backend, "!picture");
        EXPECT_EQ(receive_forward(*session.frontend), "!picture");
        EXPECT_FALSE(session.frontend->receive<local::notice_t>(1));
    });
}

// A viewer who may restart the computer first asks for a token and then for the restart, and logs
// in with that token when the computer is back. The token carries the rights of the session in
// which it was given.
TEST(service_session, comes_back_after_a_restart_of_the_computer) {
    run_in_fiber([] {
        std::string granted;
        for (const char* const right : {"input", "restart", "audio"})
            granted += "kl.security.permission_profiles._unattended_access.permissions." +
                       std::string(right) + "=1\n";
        test_service_t alice, bob(granted);
        blob_t token;
        {
            ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
            const struct {
                test_process_ptr_t frontend, backend;
            } session = {alice.call(bob), bob.next_process()};
            type_password(*session.frontend, "secret");
            ASSERT_TRUE(begin(*session.frontend, *session.backend));
            // The profile of the password grants audio too, but here the user takes it back while
            // the session runs. The token must keep this narrower set.
            accept(*session.backend, {permission_id_t::input, permission_id_t::restart});
            send_forward(*session.backend, "!picture"); // after that
            EXPECT_EQ(receive_forward(*session.frontend), "!picture");
            // Without a token the viewer couldn't come back, so this is ignored. Had it been
            // obeyed, the session would end here and no token would follow.
            session.frontend->send(local::restart_t(step_t::restart)); // without a token: nothing
            session.frontend->send(local::restart_t(step_t::give_token));
            const auto kept = session.frontend->receive<local::keep_token_t>();
            ASSERT_TRUE(kept);
            EXPECT_EQ(kept->kind, peer::login_kind_t::restart);
            token = kept->token;

            // A restart that fails at once is reported to the viewer, and the session goes on.
            bob.can_restart = false;
            session.frontend->send(local::restart_t(step_t::restart));
            const auto news = session.frontend->receive<local::restart_t>();
            ASSERT_TRUE(news);
            EXPECT_EQ(news->step, step_t::failed);

            bob.can_restart = true;
            // Asked for again after the failure, and it is this second token that is used from
            // here on.
            session.frontend->send(local::restart_t(step_t::give_token));
            token = session.frontend->receive<local::keep_token_t>()->token;
            session.frontend->send(local::restart_t(step_t::restart));
            EXPECT_EQ(session.frontend->result(), "tramix_restarting");
            EXPECT_EQ(session.backend->result(), "tramix_restarting");
            EXPECT_FALSE(bob.restarted_for) << "the password says so, and no user has to";
            // Together with the setting below, this closes the other ways in: there is no
            // password, and the user isn't asked. The token alone can open the session.
            ASSERT_TRUE(access_password_clear(bob.settings()));
        }
        ASSERT_TRUE(bob.settings().write(layer_id_t::system, "kl.security.interactive_access", "2"));
        const auto frontend = alice.call(bob);
        show_token(*frontend, peer::login_kind_t::restart, token);
        const auto backend = bob.next_process();
        const auto admission = begin(*frontend, *backend);
        ASSERT_TRUE(admission);
        EXPECT_EQ(admission->way, connection_trace_kind::restored);
        EXPECT_TRUE(admission->profile.profile.has(permission_id_t::restart));
        EXPECT_FALSE(admission->profile.profile.has(permission_id_t::audio)) << "it was taken back";
        EXPECT_EQ(alice.call(bob)->result(), "tramix_logon_disabled") << "good for one login";

        // Carol's user has granted no restart, so the request for a token is refused already, and
        // not just the restart.
        test_service_t carol;
        accepted_session_t session(alice, carol);
        session.frontend->send(local::restart_t(step_t::give_token));
        const auto news = session.frontend->receive<local::restart_t>();
        ASSERT_TRUE(news);
        EXPECT_EQ(news->step, step_t::not_allowed);
    });
}

// The token can't be stored on the disk here, but that is no reason to refuse the viewer: he still
// gets it, and the computer restarts.
TEST(service_session, restarts_a_computer_whose_disk_takes_nothing) {
    run_in_fiber([] {
        const std::string may_restart =
            "kl.security.permission_profiles._unattended_access.permissions.restart=1\n";
        test_service_t alice, bob(may_restart);
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        // A directory takes the name that a new version of the settings file would be written
        // under, so that writes fail from now on. It has to come after the password, which must
        // still be stored.
        ASSERT_EQ(mkdir((bob.folder() + "/../service.conf.new").c_str(), 0700), 0);
        const struct {
            test_process_ptr_t frontend, backend;
        } session = {alice.call(bob), bob.next_process()};
        type_password(*session.frontend, "secret");
        ASSERT_TRUE(begin(*session.frontend, *session.backend));
        accept(*session.backend, {permission_id_t::restart});
        send_forward(*session.backend, "!picture"); // after that
        EXPECT_EQ(receive_forward(*session.frontend), "!picture");
        session.frontend->send(local::restart_t(step_t::give_token));
        ASSERT_TRUE(session.frontend->receive<local::keep_token_t>());
        session.frontend->send(local::restart_t(step_t::restart));
        EXPECT_EQ(session.frontend->result(), "tramix_restarting");
    });
}

// The user was asked about files.
TEST(service_session, restarts_no_computer_for_who_calls_for_files) {
    // The right is marked as allowed, but also as not supported in this session. Allowed alone is
    // not enough for a token.
    run_in_fiber([] {
        test_service_t alice, bob;
        constexpr uint32_t only_files = 2;
        const auto frontend = alice.call(bob.address(), only_files);
        const auto backend = bob.next_process();
        local::permissions_t granted; // as a backend says it of such a session
        granted.reason = local::permissions_t::reason_t::accepted;
        granted.states[permission_id_t::restart].set_allowed(true);
        granted.states[permission_id_t::restart].set_supported(false);
        backend->send(granted);
        ASSERT_TRUE(begin(*frontend, *backend));
        frontend->send(local::restart_t(step_t::give_token));
        const auto answer = frontend->receive<local::restart_t>();
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->step, step_t::not_allowed);
    });
}

// Only the relay's word counts: it is what the user sees, and what the access list goes by.
TEST(service_session, knows_whom_the_relay_vouches_for) {
    // The same caller is judged by the way she comes. Through the relay, her ID is vouched for;
    // called by address, it is only her own claim.
    const scratch_dir_t folder;
    vorlix::relay_process_t relay(folder / "relay");
    relay.command("sessions scam");
    run_in_fiber([&] {
        test_service_t alice(relay.settings()), bob(relay.settings() + "kl.security.acl_enabled=true\n");
        ASSERT_TRUE(vorlix::comes_online(alice.node()) && vorlix::comes_online(bob.node()));
        const auto bobs_id = vorlix::id_of(bob.node());
        // The access list is on and still empty, which denies everyone, verified or not.
        EXPECT_EQ(alice.call(bobs_id)->result(), "tramix_acl_denied");

        const uint32_t id = alice.node().client()->id();
        // Lets in the IDs that begin with hers less its last digit: for 1234567 the entry is
        // "123456*:". It is written while the service runs, and the next call goes by it.
        bob.settings().write(layer_id_t::system, "kl.security.acl_list", string_format("%u*:", id / 10));
        EXPECT_EQ(alice.call(bob)->result(), "tramix_acl_denied") << "she only claims to be that one";
        const auto frontend = alice.call(bobs_id);
        const auto backend = bob.next_process();
        const auto visitor = backend->receive<local::visitor_t>();
        ASSERT_TRUE(visitor);
        EXPECT_TRUE(visitor->viewer.is_verified);
        EXPECT_EQ(visitor->viewer.id, id);
        EXPECT_TRUE(visitor->is_scam);
        accept(*backend);
        EXPECT_TRUE(begin(*frontend, *backend));
        send_forward(*backend, "!picture");
        EXPECT_EQ(receive_forward(*frontend), "!picture");
        backend->send(local::end_t(tramix_user_close));
        EXPECT_EQ(frontend->result(), "tramix_user_close");
    });
}

// She has called him, and he would have her switch the sides.
TEST(service_session, grants_nothing_by_a_switch_to_whom_the_relay_warns_of) {
    // A switch usually gives the new viewer the default profile of who switches. As the relay
    // marks these sessions as a possible scam, he gets the profile for scam protection instead,
    // although she has done it herself.
    const scratch_dir_t folder;
    vorlix::relay_process_t relay(folder / "relay");
    relay.command("sessions scam");
    run_in_fiber([&] {
        test_service_t alice(relay.settings()), bob(relay.settings());
        ASSERT_TRUE(vorlix::comes_online(alice.node()) && vorlix::comes_online(bob.node()));
        const auto frontend = alice.call(vorlix::id_of(bob.node()));
        const auto backend = bob.next_process();
        accept(*backend);
        ASSERT_TRUE(begin(*frontend, *backend));
        frontend->send(local::notice_t(kind_t::switch_sides));
        const auto bobs_window = bob.next_process(), alices_backend = alice.next_process();
        const auto admission = begin(*bobs_window, *alices_backend);
        ASSERT_TRUE(admission);
        EXPECT_EQ(admission->profile.name, profile_scam_protection);
    });
}

// Whoever sends more than the other end takes has to wait, so the services in between hold little of it.
TEST(service_session, holds_a_sender_back) {
    // Neither end reads while the other sends, so the sender has to come to a stop by itself. What
    // was sent is then read, to see that holding back has lost nothing. Both directions are tried.
    run_in_fiber([] {
        test_service_t alice, bob;
        accepted_session_t session(alice, bob);
        const auto is_line_full = [&] {
            const auto line = session.backend->receive<local::line_t>();
            return line && line->is_full;
        };
        // The sender comes first and the reader second: the backend to the frontend, and then the
        // other way round.
        const std::pair<test_process_t*, test_process_t*> ways[] = {
            {session.backend.get(), session.frontend.get()},
            {session.frontend.get(), session.backend.get()},
        };
        for (const auto& [sender, reader] : ways) {
            constexpr uint32_t size = 200000;
            const uint32_t sent = fill_line(*sender, size);
            // 28 << 20 is 29,360,128 bytes, so at 200,000 bytes each at most 146 records may have
            // gone before the sender is stopped. That is the room of both services and the line
            // together.
            EXPECT_LT(sent * size, 28u << 20);
            for (uint32_t i = 0; i < sent; ++i)
                ASSERT_EQ(receive_forward(*reader), "!" + std::to_string(i) + std::string(size, 'x'));
            // The backend is told when the line fills and again when it has room, so that it can
            // adapt what it sends. Both reports are waiting by now, in this order.
            if (sender == session.backend.get()) {
                EXPECT_TRUE(is_line_full());
                EXPECT_FALSE(is_line_full());
            }
        }
    });
}

// The limit is 100 KB/s and the record has 102,401 bytes, so it needs about a second. The test
// asks for more than 800 ms, which leaves room for what may go out at once.
TEST(service_session, takes_no_more_of_the_line_than_it_may) {
    run_in_fiber([] {
        test_service_t alice, bob("kl.bandwidth.limit=true\nkl.bandwidth.limit_kbs=100\n");
        accepted_session_t session(alice, bob);
        const std::string large = "!" + std::string(100 << 10, 'x'); // a second's worth
        const uint64_t start = monotonic_ms();
        send_forward(*session.backend, large);
        EXPECT_EQ(receive_forward(*session.frontend), large);
        EXPECT_GT(monotonic_ms() - start, 800u);
    });
}

// What has changed since he was asked counts.
TEST(service_session, goes_by_the_settings_of_the_moment) {
    // Between a question and its answer the settings may change, and it is the answer that is
    // judged by them. The first call proves a right password after logins were turned off, the
    // second one a password that has just been replaced.
    run_in_fiber([] {
        test_service_t alice, bob("kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        const auto allow = [&](const char* value) {
            return bob.settings().write(layer_id_t::system, "kl.security.login_enabled", value);
        };
        const auto first = alice.call(bob);
        auto question = first->receive<local::login_question_t>();
        ASSERT_TRUE(question && allow("false"));
        prove(*first, *question, "secret");
        EXPECT_EQ(first->result(), "tramix_logon_disabled");

        ASSERT_TRUE(allow("true"));
        const auto second = alice.call(bob);
        question = second->receive<local::login_question_t>();
        // The question was made for the old password. Its right answer no longer counts, and is
        // treated as a wrong one: the question comes again.
        ASSERT_TRUE(question && access_password_set(bob.settings(), "another"));
        prove(*second, *question, "secret");
        EXPECT_TRUE(second->receive<local::login_question_t>()) << "once more";
        EXPECT_FALSE(bob.next_process(1));
    });
}

// A backend that dies before the session runs is no way to more than the user has ticked.
TEST(service_session, keeps_what_the_user_has_granted) {
    // The first backend has been admitted but dies before backend_ready. Its successor gets what
    // the user has ticked, input, as restored rights, and doesn't ask him again.
    run_in_fiber([] {
        test_service_t alice, bob;
        const auto frontend = alice.call(bob);
        auto backend = bob.next_process();
        accept(*backend, {permission_id_t::input});
        EXPECT_TRUE(backend->receive<local::admission_t>());
        backend = nullptr;
        backend = bob.next_process();
        const auto permissions = backend->receive<local::permissions_t>();
        ASSERT_TRUE(permissions);
        EXPECT_EQ(permissions->reason, local::permissions_t::reason_t::restored);
        EXPECT_TRUE(permissions->states[permission_id_t::input].is_allowed());
        EXPECT_TRUE(begin(*frontend, *backend));
    });
}

// The user is being asked when his screen goes over to the login screen. The question is withdrawn
// from the backend, as nobody who is entitled to answer is there now.
TEST(service_session, asks_nobody_who_comes_to_the_login_screen_meanwhile) {
    run_in_fiber([] {
        const test_screen_t screen({.number = 5, .user_id = 1000});
        for (const bool has_password : {false, true}) {
            login_session_set(login_session_t{.number = 5, .user_id = 1000});
            test_service_t alice, bob;
            EXPECT_EQ(access_password_set(bob.settings(), has_password ? "secret" : ""), has_password);
            const auto frontend = alice.call(bob);
            auto backend = bob.next_process();
            EXPECT_TRUE(backend->receive<local::visitor_t>());
            login_session_set(login_session_t{.number = 6, .user_id = 100, .is_login_screen = true});
            EXPECT_EQ(backend->result(), "tramix_console_disconnected");
            // Too late, and from a backend that has been let go. Were it still heard, whoever
            // stands at the login screen could let the caller in.
            accept(*backend);
            EXPECT_FALSE(bob.next_process(300));
            // Without a password there is no other way in, and the call ends as if refused. With
            // one, the call stays open for it.
            if (!has_password) {
                EXPECT_EQ(frontend->result(), "tramix_rejected");
                continue;
            }
            type_password(*frontend, "secret");
            backend = bob.next_process();
            EXPECT_TRUE(begin(*frontend, *backend));

            const auto next = alice.call(bob); // by who is at her screen now
            type_password(*next, "secret");
            backend = bob.next_process();
            EXPECT_TRUE(begin(*next, *backend));
            // The session is on a login screen, so no viewer's window can be opened there and the
            // switch is ignored. The key that follows reaches the same backend, which shows that
            // the roles are as before.
            next->send(local::notice_t(kind_t::switch_sides));
            send_forward(*next, "!key");
            EXPECT_EQ(receive_forward(*backend), "!key") << "it has no window for others' screens";
        }
    });
}

// The restart seems to be under way and the viewer has left, and only then does it turn out to
// have failed. The token must go even so, since it would otherwise let her in without a restart.
TEST(service_session, forgets_the_token_when_the_restart_fails_later) {
    run_in_fiber([] {
        test_service_t alice, bob;
        callable_t<void(bool)> report;
        // Keeps the function by which the service learns how the restart went, so that the test
        // can answer when it likes, here after the session is gone.
        bob.on_restart = [&](callable_t<void(bool)> call) { report = std::move(call); };
        {
            accepted_session_t session(alice, bob, {permission_id_t::input, permission_id_t::restart});
            session.frontend->send(local::restart_t(step_t::give_token));
            EXPECT_TRUE(session.frontend->receive<local::keep_token_t>());
            session.frontend->send(local::restart_t(step_t::restart));
            EXPECT_TRUE(vorlix::comes_true([&] { return static_cast<bool>(report); }));
            session.frontend = nullptr; // hangs up
            EXPECT_EQ(session.backend->result(), "tramix_ipc_error");
        }
        // Tokens are found by the fingerprint of the caller's identity, so the one asked for here
        // is Alice's.
        const auto has_token = [&] {
            return restart_token_find(
                bob.settings(), alice.node().client()->identity().fingerprint(), wall_clock_us());
        };
        EXPECT_TRUE(has_token());
        report(false);
        EXPECT_TRUE(vorlix::comes_true([&] { return !has_token(); }));
    });
}

} // namespace
} // namespace app
