// Who may call, how often, and what he gains by guessing: many strangers keep neither the owner out, nor each
// other.

#include <gtest/gtest.h>

#include <deque>
#include <random>

#include "actor/test_run.h"
#include "relay/test_relay.h"
#include "security/test_installation.h"
#include "security/two_factor.h"
#include "session/service/test_calls.h"

namespace app {
namespace {

using fiber::run_in_fiber;

// As result() spells it. The tests compare it with what a second call gets.
constexpr char locked_out[] = "tramix_retry_limit_reached"; // for a second, after one wrong password

// Whoever calls most has to make room for others.
TEST(callers, find_a_place_among_strangers) {
    run_in_fiber([] {
        callers_t callers;
        uint32_t loser = 0;
        const fiber::fiber_children_guard sessions;
        const auto take_place = [&](uint32_t id) {
            vorlix::remote_t remote;
            remote.id = id;
            return callers.take_place(callers_t::key_t(remote), fiber::fiber_spawn([&loser, id] {
                                          // Each session waits for one message and notes its ID
                                          // only if that tells of a lost place.
                                          const auto message = fiber::fiber_receive();
                                          if (message && msg_cast<callers_t::place_lost_msg_t>(*message))
                                              loser = id;
                                      }));
        };
        EXPECT_TRUE(take_place(7)); // he types his password all the time
        // 99 places: the IDs 2 to 5 get 20 each and ID 1 gets 19. With the one of ID 7, all
        // hundred are taken.
        for (uint32_t i = 1; i < callers_t::most_places; ++i)
            EXPECT_TRUE(take_place(1 + i % 5));
        // ID 2 has his twenty, and none of them is marked as waiting, so there is nothing of his
        // own to give up.
        EXPECT_FALSE(take_place(2));
        EXPECT_TRUE(take_place(8));
        EXPECT_TRUE(vorlix::comes_true([&] { return loser != 0; }));
        // IDs 2 to 5 have equally many, and the first place among theirs is the one that ID 2 took
        // at i = 1. ID 7 keeps his, though it is the oldest of all.
        EXPECT_EQ(loser, 2u);
    });
}

TEST(callers, are_refused_before_anything_is_done_for_them) {
    const scratch_dir_t folder;
    vorlix::relay_process_t relay(folder / "relay");
    run_in_fiber([&] {
        test_service_t bob(relay.settings());
        vorlix::test_node_t stranger(relay.settings());
        ASSERT_TRUE(vorlix::comes_online(bob.node()) && vorlix::comes_online(stranger.node));
        // Once by address and once by ID, which are different keys: the second round starts with
        // no places taken under its own key.
        for (const vorlix::endpoint_t& address : {bob.address(), vorlix::id_of(bob.node())}) {
            std::vector<vorlix::connection_ptr_t> calls;
            // 21 calls. They connect but ask for nothing, so none of them waits for an answer, and
            // the last can't replace an earlier one.
            for (ptrdiff_t i = 0; i <= callers_t::most_places_of_caller; ++i) {
                calls.push_back(vorlix::call(stranger.node, address));
                EXPECT_EQ(vorlix::wait_for_connection(*calls.back()),
                          i < callers_t::most_places_of_caller ? result_t(result_success)
                                                               : result_t(vorlix_overload));
            }
        }
    });
}

// However many strangers wait for the user at the same address: the owner gets in with her password.
TEST(callers, keep_no_owner_out) {
    run_in_fiber([] {
        test_service_t stranger, alice, bob;
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        std::vector<test_process_ptr_t> waiting, backends;
        // The question shows that a session has got as far as waiting. Twenty of them fill the
        // places of the address that Alice shares.
        for (ptrdiff_t i = 0; i < callers_t::most_places_of_caller; ++i) {
            waiting.push_back(stranger.call(bob));
            ASSERT_TRUE(waiting.back()->receive<local::login_question_t>());
        }
        for (int login = 0; login < 3; ++login) {
            const auto frontend = alice.call(bob);
            ASSERT_TRUE(type_password(*frontend, "secret"));
            // Processes that ask about the strangers come from the same queue as hers, so all are
            // collected, and the one that gets an admission is hers. The short waits of 1 keep
            // each round of the search quick.
            EXPECT_TRUE(vorlix::comes_true([&] { // others only ask about somebody
                while (auto started = bob.next_process(1))
                    backends.push_back(std::move(started));
                const auto hers = std::ranges::find_if(backends, [](const auto& backend) {
                    return backend->template receive<local::admission_t>(1) != nullptr;
                });
                // Her session doesn't start before the backend has said that it is ready.
                if (hers != backends.end())
                    (*hers)->send(local::backend_ready_t());
                return hers != backends.end();
            }));
            EXPECT_TRUE(frontend->receive<local::session_start_t>());
            // Fills the twenty places again, so that the next login has to push somebody out as
            // the first one did.
            waiting.push_back(stranger.call(bob)); // in her place
            ASSERT_TRUE(waiting.back()->receive<local::login_question_t>());
        }
        backends.clear();
        for (const auto& frontend : waiting)
            frontend->send(local::end_t(tramix_user_close));
        fiber::fiber_sleep(500);
    });
}

// A program at her own address calls again and again, while she looks for her password.
TEST(callers, keep_no_owner_out_by_a_flood) {
    run_in_fiber([] {
        // With 2 the user is never asked, so a password is the only way in, and no process is
        // started for a question.
        test_service_t stranger, alice, bob("kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        std::deque<test_process_ptr_t> waiting;
        uint32_t calls = 0;
        bool is_over = false;
        const auto flood = fiber::fiber_spawn([&] {
            // Ends by the flag or by quit(), whichever it notices first.
            while (!is_over && fiber::fiber_sleep(1)) {
                waiting.push_back(stranger.call(bob));
                // Counts only the calls that got as far as a question, as the others have held no
                // waiting place.
                calls += waiting.back()->receive<local::login_question_t>(2000) != nullptr;
                // Keeps up to 25 open, more than the address has places, so each further call has
                // to push out another.
                if (waiting.size() > callers_t::most_places_of_caller + 5)
                    waiting.pop_front();
            }
        });
        // More than twenty have been through, so the flood holds all places of the address when
        // Alice calls.
        EXPECT_TRUE(vorlix::comes_true([&] { return calls > uint32_t{callers_t::most_places_of_caller}; }));
        const auto frontend = alice.call(bob);
        const auto question = frontend->receive<local::login_question_t>();
        ASSERT_TRUE(question);
        const uint32_t before = calls;
        // While her question is open, more than twenty newcomers take a place. If the oldest one
        // lost it regardless of the certificate, hers would be gone by now; but the flood's
        // certificate has the most places.
        EXPECT_TRUE(vorlix::comes_true([&] { return calls > before + callers_t::most_places_of_caller; }));
        // Answers the question from before the flood went on, which only works if her session is
        // still there.
        prove(*frontend, *question, "secret");
        const auto backend = bob.next_process();
        EXPECT_TRUE(backend && begin(*frontend, *backend));
        is_over = true;
        flood->quit();
    });
}

// Somebody behind her router guesses. She has been in before, so that isn't her.
TEST(callers, lock_no_owner_out_by_guessing) {
    run_in_fiber([] {
        test_service_t stranger, alice, bob("kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        // True only if the session has begun and the backend has heard of its end, so a login that
        // stops halfway doesn't count.
        const auto is_in = [&](test_service_t& from) {
            const auto frontend = from.call(bob);
            type_password(*frontend, "secret");
            const auto backend = bob.next_process();
            const bool has_begun = backend && begin(*frontend, *backend);
            frontend->send(local::end_t(tramix_user_close));
            return has_begun && backend->result() == "tramix_user_close";
        };
        const auto guess = [&](test_service_t& from) {
            std::string result;
            for (int i = 0; i < 3 && result != locked_out; ++i) { // a busy machine is slower than the lockout
                const auto frontend = from.call(bob);
                type_password(*frontend, "sesame");
                // The next question shows that the wrong password has been judged. Without this
                // wait, the second call could arrive before the failure is counted.
                EXPECT_TRUE(frontend->receive<local::login_question_t>());
                result = from.call(bob)->result();
            }
            EXPECT_EQ(result, locked_out);
        };
        // Makes her certificate known. Without this first login, the stranger's guess would lock
        // her out too, as both come from one address.
        EXPECT_TRUE(is_in(alice));
        guess(stranger);
        EXPECT_TRUE(is_in(alice));
        guess(stranger);
        // The first guess was forgiven by her login in between, so the second one tests the
        // exemption anew.
        EXPECT_TRUE(is_in(alice));
        // A failure of her own removes her certificate from the known ones, and she is locked out
        // like anybody else at the address.
        guess(alice); // this time it was her
    });
}

// He has dismissed one, and wants his peace. That says nothing about another one at the same address, who
// knows the password.
TEST(callers, are_not_locked_out_by_a_dismissal) {
    run_in_fiber([] {
        test_service_t stranger, alice, bob;
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        const auto dismissed = stranger.call(bob);
        // This process asks the user about the stranger, and its end with tramix_rejected stands
        // for his dismissal.
        bob.next_process()->send(local::end_t(tramix_rejected));
        EXPECT_EQ(dismissed->result(), "tramix_rejected");
        auto frontend = alice.call(bob);
        auto question = frontend->receive<local::login_question_t>();
        ASSERT_TRUE(question);
        // Flags other than 0 mean that the user is being asked about her. One more dismissal makes
        // the pause longer, and she calls again within it.
        if (question->flags != 0) { // his second of peace was over on a busy machine. The next one has ten
            bob.next_process()->send(local::end_t(tramix_rejected));
            EXPECT_EQ(frontend->result(), "tramix_rejected");
            frontend = alice.call(bob);
            question = frontend->receive<local::login_question_t>();
            ASSERT_TRUE(question);
        }
        EXPECT_EQ(question->flags, 0u) << "nobody is asked about her";
        prove(*frontend, *question, "secret");
        // The process started now is the one for her session, as nobody was asked about her.
        const auto backend = bob.next_process();
        ASSERT_TRUE(backend);
        EXPECT_TRUE(begin(*frontend, *backend));
    });
}

// A service runs for months, in which he is dismissed now and then: it was a bad moment.
TEST(callers, are_forgiven_what_was_before_they_were_let_in) {
    vorlix::remote_t colleague;
    colleague.id = 7;
    const callers_t::key_t caller(colleague);
    callers_t callers;
    // One dismissal is enough to refuse the next question.
    callers.dismissed(caller, 1001);
    EXPECT_EQ(callers.begin_question(caller, 1001), result_t(tramix_retry_limit_reached));
    // It has to be the same user as above, as each one's dismissals are kept apart.
    callers.accepted(caller, 1001);
    EXPECT_EQ(callers.begin_question(caller, 1001), result_t(result_success));
}

// Whom one user doesn't want to see may come for another one, who has let him in before.
TEST(callers, are_dismissed_by_one_user_for_himself) {
    // `ben` follows as 1002, another user at the same computer.
    enum : uint32_t { anna = 1001, ben };
    vorlix::remote_t colleague;
    colleague.id = 7;
    const callers_t::key_t caller(colleague);
    callers_t callers;
    for (int call = 0; call < 4; ++call) // the last one gives her a minute's peace
        callers.dismissed(caller, anna);
    // Her four dismissals stand under her own ID, so nothing blocks a question to him.
    EXPECT_EQ(callers.begin_question(caller, ben), result_t(result_success));
    callers.end_question(caller);
    // His consent clears only what he has dismissed himself. If it reached her trackers too, the
    // next line would get a success.
    callers.accepted(caller, ben);
    EXPECT_EQ(callers.begin_question(caller, anna), result_t(tramix_retry_limit_reached));
}

TEST(callers, find_a_place_among_a_hundred_who_wait) {
    run_in_fiber([] {
        callers_t callers;
        const fiber::fiber_children_guard sessions;
        const auto call = [&](uint32_t id) {
            vorlix::remote_t remote;
            remote.id = id;
            const auto session = fiber::fiber_spawn([] { (void)fiber::fiber_receive(); });
            const bool has_place = callers.take_place(callers_t::key_t(remote), session);
            // Has to come after take_place(), as it marks only places that exist.
            callers.wait_for_answer(*session);
            return has_place;
        };
        // A hundred callers with one waiting place each: all are taken, and nobody has more than
        // another.
        for (uint32_t id = 1; id <= callers_t::most_places; ++id)
            ASSERT_TRUE(call(id));
        // With one place he has no fewer than the others, so nobody else has to go. His own
        // waiting place is given to the new session.
        EXPECT_TRUE(call(7)) << "another computer at an address that has one already";
        // Without any place he gets the first of equal ones, which is the oldest.
        EXPECT_TRUE(call(500));
    });
}

TEST(service_session, notes_each_guess) {
    const test_installation_t installation;
    run_in_fiber([&] {
        // Both settings matter: no user is asked, and the trace is written at all.
        test_service_t alice, bob("kl.security.interactive_access=2\nkl.features.trace.connection=true\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        {
            const auto frontend = alice.call(bob);
            type_password(*frontend, "sesame");
            type_password(*frontend, "1234");
            // A question after the second wrong password shows that this one has been judged too,
            // before the connection is closed.
            EXPECT_TRUE(frontend->receive<local::login_question_t>());
        } // hangs up
        // The trace may be written a little later than the frontend hangs up, so the file is read
        // until both entries are there.
        EXPECT_TRUE(vorlix::comes_true([&] {
            const std::string trace = installation.read("connection_trace.txt");
            // The second search starts behind the first hit, or it would find the same entry
            // again.
            const size_t first = trace.find("REJECTED");
            return first != trace.npos && trace.find("REJECTED", first + 1) != trace.npos;
        }));
    });
}

// He tries other passwords between the one that he knows.
TEST(service_session, counts_wrong_passwords_beside_right_ones) {
    run_in_fiber([] {
        test_service_t alice, bob("kl.security.interactive_access=2\n");
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        std::string result;
        for (int i = 0; i < 3 && result != locked_out; ++i) { // a busy machine is slower than the lockout
            {
                const auto frontend = alice.call(bob);
                // Both go over one connection. The success forgives only what failed before that
                // connection began, so the wrong one still counts.
                type_password(*frontend, "sesame");
                type_password(*frontend, "secret");
                const auto backend = bob.next_process();
                ASSERT_TRUE(backend);
                EXPECT_TRUE(begin(*frontend, *backend));
            }
            // The call after the login has ended shows the lockout by its result, as in the test
            // with the two guessers.
            result = alice.call(bob)->result();
        }
        EXPECT_EQ(result, locked_out);
    });
}

// Some of them silent, and some that send whatever a service might understand.
TEST(service_session, survives_strangers) {
    run_in_fiber([] {
        test_service_t alice, bob("kl.security.interactive_access=2\n"), stranger;
        ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
        // A session that runs throughout. What it forwards, before and after the strangers, shows
        // that the service still works for others.
        const auto frontend = alice.call(bob);
        type_password(*frontend, "secret");
        const auto backend = bob.next_process();
        ASSERT_TRUE(begin(*frontend, *backend));

        std::vector<vorlix::connection_ptr_t> silent;
        // Far more than the twenty places of one address. They are kept open in `silent`, so none
        // is freed in between.
        for (int i = 0; i < 500; ++i) {
            silent.push_back(vorlix::call(stranger.node(), bob.address()));
            (void)vorlix::wait_for_connection(*silent.back()); // at some point no more get in
        }
        // The first check, while all the silent ones are still connected.
        send_forward(*frontend, "!key");
        EXPECT_EQ(receive_forward(*backend), "!key");
        silent.clear();

        // A fixed seed gives the same sequence of numbers in each run.
        std::minstd_rand random(5);
        const auto some_bytes = [&] {
            // Two of three are shorter than 50 bytes and the rest shorter than 5000; empty ones
            // occur too.
            std::vector<uint8_t> bytes(random() % 3 ? random() % 50 : random() % 5000);
            // About half of the bytes are zero, so that small numbers and short lengths turn up
            // often among the noise.
            for (uint8_t& byte : bytes)
                byte = random() % 2 ? static_cast<uint8_t>(random()) : 0;
            return bytes;
        };
        for (int round = 0; round < 300; ++round) {
            const auto connection = vorlix::call(stranger.node(), bob.address());
            // Every tenth round writes raw bytes to the connection, without the framing of a
            // channel stream.
            if (round % 10 == 0) {
                connection->write_packet(some_bytes());
                continue;
            }
            const auto stream = make_ref<vorlix::channel_stream_t>(connection);
            // Three of four rounds begin with a proper request, so that what follows reaches the
            // later steps as well. The others send their blocks without one.
            if (round % 4) {
                peer::request_t request;
                request.name = "stranger";
                stream->write_packet(request, 3);
            }
            for (uint32_t i = random() % 8; i > 0; --i) {
                // The order counts: the last two are drawn only from round 250 on, so that the 250
                // rounds before it aren't refused for a lockout.
                constexpr uint8_t types[] = {0, 1, 2, 3, 6, 24, 26, 31, 32, 74, 4, 75};
                auto bytes = some_bytes();
                // Answers lock him out.
                bytes.insert(bytes.begin(), types[random() % (round < 250 ? 10 : 12)]);
                stream->write_block(bytes, random() % 11);
            }
            fiber::fiber_sleep(1 + random() % 3);
        }
        // A backend would only have been started for somebody who was let in.
        EXPECT_FALSE(bob.next_process(200)) << "somebody was let in";
        send_forward(*frontend, "!key");
        EXPECT_EQ(receive_forward(*backend), "!key");
    });
}

// All of them answer in the same moment.
TEST(service_session, has_no_more_guesses_on_many_connections) {
    run_in_fiber([] {
        // The same race twice: first with the right password and wrong codes, then with wrong
        // passwords. Each round has its own services, so no lockout is carried over.
        for (const bool guesses_codes : {true, false}) {
            test_service_t alice, bob("kl.security.interactive_access=2\n");
            ASSERT_TRUE(access_password_set(bob.settings(), "secret"));
            ASSERT_TRUE(two_factor_key_store(bob.settings(), two_factor_key_generate()));
            // Fewer than the twenty places of one address, so each connection gets its question
            // and none is pushed out.
            constexpr int many = 12;
            std::vector<test_process_ptr_t> frontends;
            for (int i = 0; i < many; ++i) {
                frontends.push_back(alice.call(bob));
                if (guesses_codes)
                    type_password(*frontends.back(), "secret");
                // All questions are out before the first answer goes, so no call is refused at the
                // start by a lockout that an earlier answer has caused.
                ASSERT_TRUE(frontends.back()->receive<local::login_question_t>());
            }
            // The answers are left as they are constructed and prove nothing. They go out in one
            // go, with no wait for a result in between.
            for (const auto& frontend : frontends) {
                if (guesses_codes)
                    frontend->send(local::code_answer_t());
                else
                    frontend->send(local::login_answer_t());
            }
            int judged = 0;
            // A wrong code that was judged ends the session with its own result, while a wrong
            // password brings another question. Whoever was locked out gets neither and isn't
            // counted.
            for (const auto& frontend : frontends)
                judged += guesses_codes ? frontend->result() == "tramix_two_factor_auth_failed"
                                        : frontend->receive<local::login_question_t>() != nullptr;
            // At least one has to be judged, or the test would also pass if no answer ever
            // arrived.
            EXPECT_GE(judged, 1);
            EXPECT_LT(judged, many) << "one, unless all this takes longer than the lockout";
        }
    });
}

} // namespace
} // namespace app
