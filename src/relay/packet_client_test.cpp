#include "relay/packet_client.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "relay/test_line.h"

namespace vorlix {
namespace {

using fiber::fiber_spawn;
using fiber::fiber_wait_for;
using state_t = packet_client_t::state_t;

ref_ptr<alias_request_t> ask_for(const string_t& alias) {
    const auto request = make_ref<alias_request_t>();
    request->alias = alias;
    return request;
}

template <class Notice>
result_t wait_for(const packet_client_t& client) { // of a notice with a result
    const auto got = fiber_wait_for<Notice>(client, enough_time);
    return got.message ? got.template as<Notice>()->result : result_timeout;
}

TEST(packet_client, ends_every_request_with_a_result_that_fits) {
    const auto answer = [](auto response, uint32_t id, result_t result) {
        response->value = id;
        response->result = result;
        return response;
    };
    const struct {
        const char* what;
        callable_t<void(test_line_t&, const alias_request_t&)> relay;
        result_t expected;
        uint32_t patience = enough_time;
    } cases[] = {
        {"answers",
         [&](auto& line, auto& request) {
             line.send(*answer(make_ref<alias_response_t>(), request.value, vorlix_success));
         },
         vorlix_success},
        {"refuses",
         [&](auto& line, auto& request) {
             line.send(*answer(make_ref<alias_response_t>(), request.value, vorlix_conflict));
         },
         vorlix_conflict},
        {"answers something else",
         [&](auto& line, auto& request) {
             line.send(*answer(make_ref<resolve_response_t>(), request.value, vorlix_success));
         },
         result_protocol_error},
        {"answers somebody else first, and then twice",
         [&](auto& line, auto& request) {
             for (const uint32_t id : {request.value + 1, request.value, request.value})
                 line.send(*answer(make_ref<alias_response_t>(), id, vorlix_success));
         },
         vorlix_success},
        {"answers too late",
         [&](auto& line, auto& request) {
             fiber::fiber_sleep(100);
             line.send(*answer(make_ref<alias_response_t>(), request.value, vorlix_success));
         },
         result_timeout,
         50},
        {"answers by half",
         [](auto& line, auto&) { line.send_data(0, bytes_of("\5")); },
         result_timeout,
         100},
        {"falls silent", [](auto&, auto&) {}, result_timeout, 100},
        {"hangs up", [](auto& line, auto&) { line.channel = nullptr; }, result_closed},
        {"says farewell",
         [&](auto& line, auto&) {
             line.send(*answer(make_ref<login_result_packet_t>(), 0, vorlix_overload));
         },
         vorlix_overload},
        {"says farewell without a reason",
         [&](auto& line, auto&) { line.send(*answer(make_ref<login_result_packet_t>(), 0, vorlix_success)); },
         result_closed},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        run_in_fiber([&] {
            receivers_t receivers;
            const auto client = make_ref<test_client_t>(receivers);
            result_t result;
            test_line_t line(*client); // first: a request whose time is up before there is one never leaves
            const auto caller = fiber_spawn([&] {
                ref_ptr<alias_response_t> response;
                result = client->request_wait(ask_for("a"), response, c.patience);
                EXPECT_EQ(response != nullptr, result == vorlix_success || result == vorlix_conflict);
            });
            c.relay(line, *line.expect<alias_request_t>());
            caller->watch();
            EXPECT_TRUE(fiber_wait_for<fiber::quit_info_msg_t>(enough_time).message);
            EXPECT_EQ(result, c.expected) << result.to_string().c_str();
        });
    }
}

TEST(packet_client, refuses_at_once_what_no_frame_can_hold) {
    run_in_fiber([] {
        receivers_t receivers;
        const auto client = make_ref<test_client_t>(receivers);
        const auto long_request = ask_for(std::string(65535, 'a').c_str());
        ref_ptr<alias_response_t> response;
        EXPECT_EQ(client->request_wait(long_request, response), result_limit_exceeded); // nor later
        const uint32_t longest = UINT16_MAX - 12;
        client->post_request(ask_for(std::string(longest, 'a').c_str()));

        const test_line_t line(*client);
        EXPECT_EQ(line.expect<alias_request_t>()->alias.length(), longest);
        EXPECT_EQ(client->request_wait(long_request, response), result_limit_exceeded);
        EXPECT_EQ(client->send_packet(*long_request), result_limit_exceeded);
        EXPECT_EQ(client->send_blob(10, std::vector<uint8_t>(client->max_data + 1)), result_limit_exceeded);
        EXPECT_EQ(client->send_blob(10, std::vector<uint8_t>(client->max_data)), result_success);
    });
}

TEST(packet_client, keeps_what_is_sent_offline_for_the_next_connection) {
    run_in_fiber([] {
        receivers_t receivers;
        const auto client = make_ref<test_client_t>(receivers);
        client->add_observer(ref_ptr(&fiber::calling_fiber()));
        client->comes_back = true;
        EXPECT_EQ(client->send_packet(*ask_for("lost")), result_closed);
        EXPECT_EQ(client->post_request(ask_for("a")), 1u);
        EXPECT_EQ(client->post_request(ask_for("b")), 2u);
        {
            const test_line_t line(*client);
            EXPECT_EQ(line.expect<alias_request_t>()->alias, "a");
            EXPECT_EQ(line.expect<alias_request_t>()->alias, "b");
            EXPECT_EQ(client->state(), state_t::connected);
            EXPECT_EQ(client->local_endpoint().ipv4(), loopback);
            EXPECT_NE(client->local_endpoint().first_port(), client->remote_endpoint().first_port());
        }
        EXPECT_EQ(wait_for<packet_client_t::disconnect_msg_t>(*client), result_closed);
        EXPECT_EQ(wait_for<packet_client_t::request_error_msg_t>(*client), result_closed);
        EXPECT_EQ(wait_for<packet_client_t::request_error_msg_t>(*client), result_closed);
        EXPECT_EQ(client->state(), state_t::disconnected);
        EXPECT_FALSE(client->remote_endpoint().is_set());

        client->comes_back = false;
        {
            const test_line_t line(*client);
            client->post_request(ask_for("c"));
            EXPECT_EQ(line.expect<alias_request_t>()->alias, "c"); // and neither of the others again
        }
        EXPECT_EQ(wait_for<packet_client_t::close_msg_t>(*client), result_closed);
        client->add_observer(ref_ptr(&fiber::calling_fiber()));
        EXPECT_EQ(wait_for<packet_client_t::close_msg_t>(*client), result_closed);

        // A caller who got a failure doesn't expect his request to be sent later.
        ref_ptr<alias_response_t> response;
        EXPECT_EQ(client->request_wait(ask_for("too late"), response), result_closed);
        client->post_request(ask_for("d"));
        const test_line_t line(*client);
        EXPECT_EQ(line.expect<alias_request_t>()->alias, "d");
    });
}

TEST(packet_client, brings_data_to_the_fiber_with_their_number) {
    run_in_fiber([] {
        receivers_t receivers;
        const receivers_t::entry_t own(receivers);
        const auto client = test_client_t::of_computer(receivers);
        const test_line_t line(*client);
        line.send_data(own.number() + 1u, bytes_of("for nobody"));
        line.send_data(own.number(), bytes_of("hello"));
        const auto got = fiber_wait_for<packet_client_t::recv_msg_t>(*client, enough_time);
        ASSERT_TRUE(got.message);
        EXPECT_EQ(text_of(got.as<packet_client_t::recv_msg_t>()->bytes), "hello");

        EXPECT_EQ(client->send_blob(300, bytes_of("yes")), result_success);
        blob_t frame;
        EXPECT_EQ(line.channel->packet_stream()->receive(frame, enough_time), result_success);
        EXPECT_EQ(std::string(text_of(frame)), std::string("\1\x2Cyes"));
    });
}

TEST(packet_client, shows_the_token_to_relays_alone) {
    const blob_t token(bytes_of("secret"));
    run_in_fiber([&] {
        receivers_t receivers;
        for (const bool is_relay : {true, false}) {
            const auto client =
                is_relay ? make_ref<test_client_t>(receivers) : test_client_t::of_computer(receivers);
            const test_line_t line(*client);
            client->post_request(make_ref<punch_request_t>(), token);
            client->post_request(ask_for("a"), token); // which takes none
            for (const bool is_shown : {is_relay, false}) {
                blob_t frame;
                EXPECT_EQ(line.channel->packet_stream()->receive(frame, enough_time), result_success);
                EXPECT_EQ(text_of(frame).find("secret") != char_view_t::npos, is_shown);
            }
        }
    });
}

TEST(packet_client, answers_an_echo_that_asks_for_it) {
    run_in_fiber([] {
        receivers_t receivers;
        const auto client = make_ref<test_client_t>(receivers);
        const test_line_t line(*client);
        for (const uint16_t flags : {5, 2, 1}) {
            echo_packet_t echo;
            echo.value = flags;
            echo.flags = flags;
            line.send(echo);
        }
        const auto answer = line.expect<echo_packet_t>();
        EXPECT_EQ(answer->value, 1u);
        EXPECT_EQ(answer->flags, 2u);
    });
}

TEST(packet_client, lets_neither_end_send_more_than_the_other_takes) {
    run_in_fiber([] {
        receivers_t receivers;
        const receivers_t::entry_t own(receivers);
        const auto client = make_ref<test_client_t>(receivers);
        const test_line_t line(*client);
        client->add_observer(ref_ptr(&fiber::calling_fiber()));
        ASSERT_TRUE(fiber_wait_for<packet_client_t::connect_msg_t>(*client, enough_time).message);
        const std::vector<uint8_t> piece(32 << 10);
        constexpr uint32_t pieces = 512; // more than the system keeps for a connection

        client->hold_reading();
        client->hold_reading();
        client->resume_reading();
        for (uint32_t i = 0; i < pieces; ++i)
            line.send_data(own.number(), piece);
        line.channel->packet_stream()->request_writable();
        EXPECT_TRUE(fiber_wait_for<writable_msg_t>(*line.channel->packet_stream(), 100).timed_out);
        client->resume_reading();
        for (uint32_t i = 0; i < pieces; ++i)
            ASSERT_TRUE(fiber_wait_for<packet_client_t::recv_msg_t>(*client, enough_time).message);

        uint32_t sent = 0;
        for (; sent < 10 * pieces; ++sent) { // until the other end's buffers are full, too
            if (client->is_full()) {
                client->request_send();
                if (fiber_wait_for<packet_client_t::send_ntf_msg_t>(*client, 100).timed_out)
                    break;
            }
            ASSERT_EQ(client->send_blob(10, piece), result_success);
        }
        EXPECT_LT(sent, 10 * pieces);
        line.channel->packet_stream()->set_reading(true);
        EXPECT_TRUE(fiber_wait_for<packet_client_t::send_ntf_msg_t>(*client, enough_time).message);
    });
}

// Who calls another computer may wait for a minute, and its line isn't to fill the memory meanwhile.
TEST(packet_client, isnt_filled_by_data_that_nobody_takes) {
    run_in_fiber([] {
        receivers_t receivers;
        const receivers_t::entry_t own(receivers);
        const auto client = make_ref<test_client_t>(receivers);
        const test_line_t line(*client);
        const std::vector<uint8_t> piece(32 << 10);
        constexpr uint32_t pieces = 512; // more than the system keeps for a connection

        for (uint32_t i = 0; i < pieces; ++i)
            line.send_data(own.number(), piece);
        line.channel->packet_stream()->request_writable();
        EXPECT_TRUE(fiber_wait_for<writable_msg_t>(*line.channel->packet_stream(), 500).timed_out);
        for (uint32_t i = 0; i < pieces; ++i)
            ASSERT_TRUE(fiber_wait_for<packet_client_t::recv_msg_t>(*client, enough_time).message);
    });
}

TEST(packet_client, ends_a_computer_that_asks_and_never_reads) {
    run_in_fiber([] {
        receivers_t receivers;
        const auto client = test_client_t::of_computer(receivers);
        const test_line_t line(*client);
        client->add_observer(ref_ptr(&fiber::calling_fiber()));
        echo_packet_t question;
        question.flags = echo_packet_t::is_question;
        question.data = blob_alloc(60000);
        for (int i = 0; i < 1000; ++i)
            (void)line.channel->send(0, question);
        EXPECT_EQ(wait_for<packet_client_t::close_msg_t>(*client), result_limit_exceeded);
    });
}

// Connections come and go while fibers ask, send and end. Each request gets one answer, whatever happens.
TEST(packet_client, survives_random_lives) {
    std::mt19937 random(1);
    for (int life = 0; life < 30; ++life) {
        uint32_t asked = 0, answered = 0;
        run_in_fiber([&] {
            receivers_t receivers;
            const auto client = make_ref<test_client_t>(receivers);
            client->comes_back = random() % 2;
            std::optional<test_line_t> line;
            std::vector<ref_ptr<fiber::fiber_t>> callers;
            for (int step = 0; step < 60; ++step) {
                switch (random() % 8) {
                case 0:
                    line.reset();
                    client->stop();
                    break;
                case 1:
                    line.reset(); // the client may not know yet
                    break;
                case 2:
                    if (!client->is_running())
                        line.emplace(*client);
                    break;
                case 3:
                case 4:
                    callers.push_back(fiber_spawn([&, wait = random() % 20 + 1] {
                        const receivers_t::entry_t own(receivers);
                        ++asked;
                        ref_ptr<alias_response_t> response;
                        (void)client->request_wait(ask_for("a"), response, wait);
                        ++answered;
                    }));
                    break;
                case 5:
                    if (!callers.empty())
                        callers[random() % callers.size()]->quit();
                    break;
                case 6:
                    if (line) {
                        alias_response_t response;
                        response.value = asked;
                        response.result = vorlix_success;
                        line->send(response);
                        line->send_data(random() % 20, bytes_of("data"));
                    }
                    break;
                default:
                    client->request_send();
                    fiber::fiber_sleep(random() % 3);
                }
            }
            fiber::calling_fiber().quit_children();
        });
        EXPECT_EQ(answered, asked) << "life " << life;
    }
}

TEST(receivers, have_numbers_of_their_own) {
    run_in_fiber([] {
        receivers_t receivers;
        const receivers_t::entry_t first(receivers);
        EXPECT_EQ(first.number(), 10);
        for (int i = 0; i < 70000; ++i) { // all numbers, and some again
            const receivers_t::entry_t other(receivers);
            ASSERT_GT(other.number(), 10);
            ASSERT_TRUE(receivers.find(other.number()));
        }
        EXPECT_EQ(receivers.find(10), &fiber::calling_fiber());
        EXPECT_FALSE(receivers.find(11));
    });
}

} // namespace
} // namespace vorlix
