// A consent belongs to the user who gave it: whoever else comes to the screen is asked anew, unless the
// viewer knows a password of the computer.

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "actor/test_run.h"
#include "base/system/clocks.h"
#include "relay/test_relay.h"
#include "security/two_factor.h"
#include "session/service/kept_invitations.h"
#include "session/service/restart_tokens.h"
#include "session/service/test_calls.h"

namespace app {
namespace {

using fiber::run_in_fiber;
using kind_t = peer::notice_kind_t;
using step_t = peer::restart_step_t;

// Sessions are told apart by number and people by user_id: the host opens a new backend when the
// number changes, and looks at the user to see whether a consent still holds.
const login_session_t anna{.number = 5, .user_id = 1001};
const login_session_t ben{.number = 6, .user_id = 1002};
const login_session_t login_screen{.number = 7, .user_id = 105, .is_login_screen = true};

// Takes one notice off the queue and gives null if it is of another kind. That notice is then
// gone, so a test has to expect the notices in the order in which the host sends them.
ref_ptr<local::notice_t> next_notice(test_process_t& frontend, kind_t kind) {
    const auto notice = frontend.receive<local::notice_t>();
    return notice && notice->kind == kind ? notice : nullptr;
}

// From the moment when the viewer may see the next desktop.
bool goes_on(test_process_t& frontend, test_process_t& backend) {
    // Notices that come earlier, such as display_restarts, are skipped. If none comes any more the
    // loop ends as well, and the missing admission then makes the result false.
    while (const auto notice = frontend.receive<local::notice_t>()) {
        if (notice->kind == kind_t::display_is_back)
            break;
    }
    // Once the viewer has been in, the host holds back the visitor, the restored rights and the
    // admission until go_on arrives. Without this line the new backend would wait in vain.
    frontend.send(local::notice_t(kind_t::go_on));
    if (!backend.receive<local::admission_t>())
        return false;
    // This ends the time limit that the host has set for the backend with the admission. The
    // picture follows it, so its arrival shows that the way to the viewer is open again.
    backend.send(local::backend_ready_t());
    send_forward(backend, "!picture");
    return receive_forward(frontend) == "!picture";
}

// The service has heard of it when this returns.
void grant(test_process_t& frontend, test_process_t& backend, const local::permissions_t& permissions) {
    backend.send(permissions);
    // The picture goes behind the permissions on the same link, so when the viewer has it, the
    // host has already dealt with them. Without it, a switch of users right afterwards could
    // overtake the grant.
    send_forward(backend, "!picture");
    EXPECT_EQ(receive_forward(frontend), "!picture");
}

TEST(consent, is_asked_of_each_user) {
    run_in_fiber([] {
        const test_screen_t screen(anna);
        test_service_t alice, bob;
        accepted_session_t session(alice, bob, {permission_id_t::input});

        // The users are switched, while the old X server lives on.
        login_session_set(login_screen);
        EXPECT_EQ(session.backend->result(), "tramix_console_disconnected");
        EXPECT_TRUE(next_notice(*session.frontend, kind_t::display_restarts));
        // Anna's consent doesn't hold at a login screen, so find_backend() goes on looking every
        // 250 ms without starting anything. Waiting for 300 ms covers more than one look.
        EXPECT_FALSE(bob.next_process(300)) << "nobody sits there";
        login_session_set(ben);
        session.backend = bob.next_process();
        ASSERT_TRUE(session.backend);
        EXPECT_TRUE(session.backend->receive<local::visitor_t>()->is_asked);
        // This is the second display_restarts. The first came when the old backend was dropped,
        // and this one from ask_next_user(), with the flag that tells the viewer he depends on an
        // answer.
        const auto waits = next_notice(*session.frontend, kind_t::display_restarts);
        ASSERT_TRUE(waits);
        EXPECT_TRUE(waits->flags & peer::notice_t::waits_for_user);
        // While Ben is being asked the session is back in its waiting state, so neither his
        // picture nor the viewer's keys may get through. Both directions are tried before he
        // accepts.
        send_forward(*session.backend, "!picture");
        send_forward(*session.frontend, "!key");
        EXPECT_EQ(receive_forward(*session.frontend, 100), "nothing");
        EXPECT_EQ(receive_forward(*session.backend, 100), "nothing");
        accept(*session.backend);
        EXPECT_TRUE(goes_on(*session.frontend, *session.backend));

        // One logs out, and the other in.
        login_session_set({});
        // With nobody at the screen the host keeps the backend it has. The test lets it die, and
        // its loss is what makes the host look for another one.
        session.backend = nullptr;
        login_session_set(anna);
        session.backend = bob.next_process();
        ASSERT_TRUE(session.backend);
        // Anna agreed at the start, but the host remembers the consent of one user at a time, and
        // Ben's has taken its place.
        EXPECT_TRUE(session.backend->receive<local::visitor_t>()->is_asked);
        session.backend->send(local::end_t(tramix_rejected));
        EXPECT_EQ(session.frontend->result(), "tramix_rejected");
    });
}

TEST(consent, holds_when_the_same_user_comes_back) {
    run_in_fiber([] {
        const test_screen_t screen(anna);
        test_service_t alice, bob;
        accepted_session_t session(alice, bob, {permission_id_t::input});
        login_session_set(login_screen);
        EXPECT_EQ(session.backend->result(), "tramix_console_disconnected");
        EXPECT_FALSE(bob.next_process(300));
        // Another number with the same user_id is a new login of the same person: the backend is
        // replaced, but the consent goes on.
        login_session_set(login_session_t{.number = 9, .user_id = anna.user_id});
        session.backend = bob.next_process();
        ASSERT_TRUE(session.backend);
        EXPECT_TRUE(goes_on(*session.frontend, *session.backend));
        // The visitor is sent ahead of the admission that goes_on() has waited for, so it is
        // already here.
        EXPECT_FALSE(session.backend->receive<local::visitor_t>()->is_asked);
    });
}

// A guest's account goes with him, and the next one gets its number.
TEST(consent, is_asked_of_each_guest) {
    run_in_fiber([] {
        // Both guests have number 999, so only the name tells them apart. The host notes it with
        // the consent and compares it in may_see(); where the noted name is empty, as with Anna,
        // the number alone decides.
        const test_screen_t screen({.number = 5, .user_id = 999, .user_name = "guest-a"});
        test_service_t alice, bob;
        accepted_session_t session(alice, bob, {permission_id_t::input});
        login_session_set(login_screen);
        EXPECT_FALSE(bob.next_process(300));
        login_session_set(login_session_t{.number = 8, .user_id = 999, .user_name = "guest-b"});
        session.backend = bob.next_process();
        ASSERT_TRUE(session.backend);
        const auto visitor = session.backend->receive<local::visitor_t>();
        EXPECT_TRUE(visitor && visitor->is_asked);
    });
}

TEST(consent, is_not_needed_with_a_password) {
    run_in_fiber([] {
        const test_screen_t screen(anna);
        test_service_t alice, bob;
        auto [frontend, backend] = proven_session_t(alice, bob);
        // Each session differs in number from the one before, so each step replaces the backend.
        // The password also opens the login screen, where a mere consent would have to wait.
        for (const login_session_t& next : {ben, login_screen, anna}) {
            login_session_set(next);
            EXPECT_EQ(backend->result(), "tramix_console_disconnected");
            backend = bob.next_process();
            ASSERT_TRUE(backend);
            EXPECT_EQ(backend->screen->number, next.number);
            EXPECT_TRUE(goes_on(*frontend, *backend));
        }
    });
}

// She has locked her desktop, as many do it, and comes back.
TEST(consent, is_not_regained_behind_a_login_screen) {
    run_in_fiber([] {
        const test_screen_t screen(anna);
        test_service_t alice, bob;
        auto [frontend, backend] = proven_session_t(alice, bob);
        local::permissions_t granted;
        granted.profile.values[permission_id_t::audio] = permission_value_t::on; // and nothing else any more
        grant(*frontend, *backend, granted);

        login_session_set(login_screen);
        backend = bob.next_process();
        ASSERT_TRUE(backend);
        EXPECT_TRUE(goes_on(*frontend, *backend));
        // Grants are kept by user, and nobody has granted anything as the login screen's user 105,
        // so nothing is restored here.
        EXPECT_FALSE(backend->receive<local::permissions_t>(1));
        // The profile now holds audio and input, but it comes from the login screen's process and
        // is noted for its user, not for Anna.
        granted.profile.values[permission_id_t::input] = permission_value_t::on; // by the password
        grant(*frontend, *backend, granted);

        login_session_set(anna);
        backend = bob.next_process();
        ASSERT_TRUE(backend);
        EXPECT_TRUE(goes_on(*frontend, *backend));
        // What comes back is Anna's own last grant, audio alone. If the latest grant counted,
        // whoever it came from, the viewer would regain the input that she had taken away.
        const auto restored = backend->receive<local::permissions_t>();
        ASSERT_TRUE(restored);
        EXPECT_TRUE(restored->profile.has(permission_id_t::audio));
        EXPECT_FALSE(restored->profile.has(permission_id_t::input));
    });
}

// She has switched the sides, and gone before the other computer was ready.
TEST(consent, needs_a_code_also_after_the_sides_were_switched) {
    run_in_fiber([] {
        const test_screen_t screen(anna);
        test_service_t alice, bob;
        // Alice's computer gets the key, because it becomes the host once the sides are switched.
        ASSERT_TRUE(two_factor_key_store(alice.settings(), two_factor_key_generate()));
        accepted_session_t session(alice, bob);
        alice.dead_backends = 1; // the next one comes a moment later
        session.frontend->send(local::notice_t(kind_t::switch_sides));
        const auto bobs_window = bob.next_process();
        ASSERT_TRUE(bobs_window);
        // The user may change only after a backend was wanted for Anna. Earlier, the host would
        // find Ben there from the start, and the case of a failed first backend would not be met.
        while (alice.wanted_backends == 0 && fiber::fiber_sleep(1))
            ;
        login_session_set(ben);
        const auto backend = alice.next_process();
        ASSERT_TRUE(backend);
        EXPECT_TRUE(backend->receive<local::visitor_t>()->is_asked);
        accept(*backend);
        // The switch had let Bob in on Anna's word. With Ben at the screen that admission is
        // dropped, and as Bob has not been in yet, Ben's consent alone isn't enough where a second
        // factor is required.
        const auto question = bobs_window->receive<local::login_question_t>();
        ASSERT_TRUE(question);
        EXPECT_EQ(question->kind, local::login_question_t::kind_t::code);
        local::code_answer_t answer;
        answer.code = two_factor_codes(alice.settings(), wall_clock_us()).at(1);
        bobs_window->send(answer);
        EXPECT_TRUE(begin(*bobs_window, *backend));
    });
}

// He has logged in from another computer, and Anna sits at the screen.
TEST(consent, is_not_asked_of_others_by_who_switches_the_sides) {
    run_in_fiber([] {
        const test_screen_t screen(ben);
        test_service_t alice, bob;
        const auto frontend = alice.call(bob);
        // The viewer's window was started for Ben, and from here on Anna is at the screen. A
        // switch would show her desktop on the word of Ben, who can't give it.
        login_session_set(anna);
        const auto backend = bob.next_process();
        ASSERT_TRUE(backend);
        accept(*backend);
        ASSERT_TRUE(begin(*frontend, *backend));
        frontend->send(local::notice_t(kind_t::switch_sides));
        // The notice comes back to the window as the answer, and no window opens at the other end.
        EXPECT_TRUE(next_notice(*frontend, kind_t::switch_sides));
        EXPECT_FALSE(bob.next_process(100));
    });
}

// What one user's process claims about rights is no way to the next one's desktop.
TEST(consent, gives_no_rights_at_another_users_desktop) {
    run_in_fiber([] {
        const test_screen_t screen(anna);
        test_service_t alice, bob;
        auto [frontend, backend] = proven_session_t(alice, bob);
        local::permissions_t claimed;
        claimed.profile.values[permission_id_t::restart] = permission_value_t::on;
        // The claim is noted under Anna's user. Ben's backend must hear nothing of it, though the
        // password lets the viewer go on to his desktop.
        grant(*frontend, *backend, claimed);

        login_session_set(ben);
        backend = bob.next_process();
        ASSERT_TRUE(backend);
        EXPECT_TRUE(goes_on(*frontend, *backend));
        EXPECT_FALSE(backend->receive<local::permissions_t>(1));
    });
}

// The token has to be fetched first, since the restart ends the session. If none is given the
// result is an empty blob.
blob_t restart(test_process_t& frontend) {
    frontend.send(local::restart_t(step_t::give_token));
    const auto kept = frontend.receive<local::keep_token_t>();
    frontend.send(local::restart_t(step_t::restart));
    EXPECT_EQ(frontend.result(), "tramix_restarting");
    return kept ? kept->token : blob_t();
}

TEST(consent, is_asked_for_again_after_a_restart) {
    run_in_fiber([] {
        const test_screen_t screen(anna);
        test_service_t alice, bob;
        blob_t token;
        {
            // The block ends the first session before the viewer calls again, as a restart would.
            accepted_session_t session(alice, bob, {permission_id_t::input, permission_id_t::restart});
            token = restart(*session.frontend);
            EXPECT_EQ(bob.restarted_for, anna.user_id) << "she must be allowed to";
        }
        login_session_set(login_screen);
        const auto frontend = alice.call(bob);
        show_token(*frontend, peer::login_kind_t::restart, token);
        // The token from a session that a user had accepted is only good for being asked again.
        // With nobody logged in the host waits for a user instead of turning the caller away.
        EXPECT_FALSE(bob.next_process(300));
        login_session_set(anna);
        const auto backend = bob.next_process();
        ASSERT_TRUE(backend);
        EXPECT_TRUE(backend->receive<local::visitor_t>()->is_asked);
        accept(*backend);
        EXPECT_TRUE(begin(*frontend, *backend));
    });
}

// Two users, a login screen, and sessions that are switched, ended and killed in any order.
struct life_t {
    explicit life_t(uint32_t seed) : random(seed) {
        // The password is there from the start, but live() uses it only now and then, so most
        // steps depend on consents alone.
        EXPECT_TRUE(access_password_set(bob.settings(), "secret"));
        move();
    }
    // The screen is shared by the whole process, so the real login session is put back for the
    // tests that follow.
    ~life_t() { login_session_set(own_login_session()); }

    uint32_t number(uint32_t limit) { return static_cast<uint32_t>(random() % limit); }

    void move() {
        // The counter is static so that no number comes twice, not even in another round: the host
        // takes an equal number for the same login session.
        static uint32_t numbers = 100;
        constexpr uint32_t users[] = {anna.user_id, ben.user_id, login_screen.user_id};
        // Of seven values, six fall on the three users, two on each, and the last means that
        // nobody is there. For example, 4 gives 4 % 3 = 1, which is Ben.
        const uint32_t who = number(7);
        if (who == 6)
            return login_session_set({});
        const uint32_t user = users[who % 3];
        uint32_t& session = sessions[user];
        if (session == 0 || number(3) == 0)
            session = ++numbers; // he has logged in anew
        login_session_set(login_session_t{
            .number = session, .user_id = user, .is_login_screen = user == login_screen.user_id});
    }

    // Plays a backend for the user it was started for, even when the screen has long gone to
    // somebody else.
    void serve(test_process_t& backend) {
        const uint32_t user = backend.screen->user_id;
        if (const auto visitor = backend.receive<local::visitor_t>(1); visitor && visitor->is_asked) {
            EXPECT_NE(user, login_screen.user_id);
            // Rights that come without an acceptance must not let the viewer in while the question
            // is open.
            backend.send(local::permissions_t());
            // One in eight refuses. Of the others three in four accept, which makes 21 of 32, and
            // the remaining 7 of 32 leave the question unanswered.
            if (number(8) == 0) {
                backend.send(local::end_t(tramix_rejected));
            } else if (number(4) != 0) {
                // Noted before the acceptance is sent, so that the check of the admission below
                // finds it. Nobody is taken out again: the check asks whether this user has ever
                // agreed in this life.
                consents.insert(user);
                accept(backend, {permission_id_t::input});
            }
        }
        if (backend.receive<local::admission_t>(1)) {
            EXPECT_TRUE(knows_password || consents.contains(user)) << user;
            backend.send(local::backend_ready_t());
            ++admissions;
        }
        // A backend whose user hasn't agreed sends its picture all the same. Those of users who
        // have agreed send none, so without a password whatever reaches the viewer in live() is a
        // leak.
        if (!knows_password && !consents.contains(user)) { // whatever it tries
            if (number(2) == 0)
                backend.send(local::permissions_t());
            send_forward(backend, "!" + std::to_string(user));
        }
    }

    void live() {
        const auto frontend = alice.call(bob);
        std::vector<test_process_ptr_t> backends;
        for (uint32_t step = 5 + number(40); step > 0; --step) {
            if (number(5) == 0)
                move();
            // Replaced backends stay in the list and are served further, so late messages from a
            // desktop that has left the screen are tried too.
            while (auto started = bob.next_process(1))
                backends.push_back(std::move(started));
            for (const auto& backend : backends)
                serve(*backend);
            if (number(12) == 0 && !backends.empty())
                backends.erase(backends.begin() + number(static_cast<uint32_t>(backends.size())));
            if (!knows_password && number(30) == 0) {
                if (const auto question = frontend->receive<local::login_question_t>(1)) {
                    // Set before the answer goes out, since from then on the host may let the
                    // viewer in at any desktop.
                    knows_password = true;
                    prove(*frontend, *question, "secret");
                }
            }
            // Without this answer no backend would be introduced after a change of the screen, and
            // the later admissions would go untested.
            if (const auto notice = frontend->receive<local::notice_t>(1);
                notice && notice->kind == kind_t::display_is_back)
                frontend->send(local::notice_t(kind_t::go_on));
            const std::string seen = receive_forward(*frontend, 1);
            EXPECT_TRUE(seen == "nothing" || knows_password) << seen;
            fiber::fiber_sleep(number(4));
        }
    }

    std::minstd_rand random;
    test_service_t alice, bob;
    std::map<uint32_t, uint32_t> sessions; // of each user
    std::set<uint32_t> consents;
    bool knows_password = false;
    uint32_t admissions = 0;
};

TEST(consent, holds_in_random_lives) {
    const char* const rounds = std::getenv("ROUNDS");
    uint32_t admissions = 0;
    // The seed is the round plus one, because this generator treats a seed of 0 like 1 and two
    // rounds would be the same. A ROUNDS that is no number gives 0 rounds, and the last check
    // fails.
    for (uint32_t round = 0; round < (rounds ? std::strtoul(rounds, nullptr, 10) : 15u); ++round) {
        SCOPED_TRACE(round);
        run_in_fiber([&] {
            life_t life(round + 1);
            life.live();
            admissions += life.admissions;
        });
        // Stops at the first bad round, so that the trace names the one to repeat.
        if (testing::Test::HasFailure())
            break;
    }
    // If nobody had ever been let in, the checks on admissions would have passed without testing
    // anything.
    EXPECT_GT(admissions, 0u);
}

// For one computer, at the desktop of who has invited it, and for a while.
TEST(consent, is_given_beforehand_by_an_invitation) {
    const scratch_dir_t folder;
    vorlix::relay_process_t relay(folder / "relay");
    run_in_fiber([&] {
        const test_screen_t screen(anna);
        test_service_t alice(relay.settings()), carol(relay.settings()),
            bob(relay.settings() + "kl.security.interactive_access=2\n");
        for (test_service_t* const computer : {&alice, &carol, &bob})
            ASSERT_TRUE(vorlix::comes_online(computer->node()));
        const auto bobs_id = vorlix::id_of(bob.node());
        config_store_t& settings = bob.settings();
        settings.put(layer_id_t::fixed, "kl.features.session_invitation.send", "true");
        ASSERT_TRUE(two_factor_key_store(settings, two_factor_key_generate()));

        permission_profile_t profile;
        profile.values[permission_id_t::input] = permission_value_t::on;
        // The invitation names Alice's id and lasts for 60'000'000 microseconds, which is a
        // minute.
        const invitation_t invitation(vorlix::id_of(alice.node()), wall_clock_us() + 60'000'000);
        // Starts from an empty list, so what is saved holds this one invitation and replaces the
        // one before.
        const auto keep = [&](const invitation_t& kept) {
            kept_invitations_t all;
            all.created.push({kept, anna.user_id, blob_t(bytes_of(profile_to_text(profile)))});
            EXPECT_TRUE(all.save(settings));
        };
        keep(invitation);
        // The second visit shows that the token isn't used up by the first. Both get in without a
        // code, although a key for codes is stored.
        for (int visit = 0; visit < 2; ++visit) {
            const auto frontend = alice.call(bobs_id);
            show_token(*frontend, peer::login_kind_t::invitation, invitation.token);
            const auto backend = bob.next_process();
            ASSERT_TRUE(backend);
            const auto admission = begin(*frontend, *backend);
            ASSERT_TRUE(admission);
            EXPECT_TRUE(admission->profile.profile.has(permission_id_t::input));
            EXPECT_FALSE(admission->profile.profile.has(permission_id_t::audio));

            login_session_set(ben); // who hasn't invited anybody, and takes no calls
            // The invitation counts as Anna's consent only. At Ben's desktop the running session
            // ends, and a new call is refused as well.
            EXPECT_EQ(frontend->result(), "tramix_logon_disabled");
            EXPECT_EQ(alice.call(bobs_id)->result(), "tramix_logon_disabled");
            login_session_set(anna);
        }

        EXPECT_EQ(carol.call(bobs_id)->result(), "tramix_logon_disabled");
        EXPECT_EQ(alice.call(bob)->result(), "tramix_logon_disabled") << "the relay hasn't said who she is";
        invitation_t over = invitation;
        // The same token, but over by a microsecond: the expiry alone makes the difference.
        over.expiry = wall_clock_us() - 1;
        keep(over);
        EXPECT_EQ(alice.call(bobs_id)->result(), "tramix_logon_disabled");
        keep(invitation);
        const auto late = alice.call(bobs_id);
        // The answer is put together by hand here, because the invitation has to be taken back
        // between the question and the proof. The token is still right, but the host must look at
        // what is kept now.
        const auto question = late->receive<local::login_question_t>();
        ASSERT_TRUE(question);
        EXPECT_TRUE(kept_invitations_t().save(settings)); // it is taken back
        local::login_answer_t answer;
        answer.answer =
            peer::prove_token(peer::login_kind_t::invitation, invitation.token.bytes(), question->context)
                .to_blob();
        late->send(answer);
        EXPECT_FALSE(bob.next_process(300));
    });
}

} // namespace
} // namespace app
