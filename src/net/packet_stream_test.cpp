#include "net/packet_stream.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "net/test_sockets.h"
#include "net/test_stream.h"

namespace vorlix {
namespace {

// What the calling fiber has received, as text: packets, and what else the stream reports.
std::string reports_of(const packet_stream_t& stream) {
    std::string text;
    for (const auto& message : receive_all()) {
        if (const auto* const packet = msg_cast<packet_msg_t>(*message, stream))
            text += std::string(text_of(packet->bytes)) + (packet->is_continuous ? " " : "! ");
        else if (const auto* const error = msg_cast<error_msg_t>(*message, stream))
            text += std::string(error->result.to_string().c_str()) + " ";
        else
            text += std::string(message->type_name()) + " ";
    }
    return text;
}

std::span<const uint8_t> operator""_b(const char* text, size_t size) {
    return bytes_of({text, size});
}

TEST(packet_stream, carries_packets_up_to_its_limits) {
    run_in_fiber([] {
        const socket_pair_t pair;
        const auto near = make_ref<packet_stream_t>(pair.near), far = make_ref<packet_stream_t>(pair.far);
        const auto longest = mixed_bytes(65535);
        EXPECT_EQ(near->send(mixed_bytes(65536)), result_limit_exceeded);
        EXPECT_EQ(near->send(longest), result_success);
        EXPECT_EQ(near->send({}), result_success);
        blob_t received;
        EXPECT_EQ(far->receive(received, enough_time), result_success);
        EXPECT_TRUE(received == blob_t(longest));
        EXPECT_EQ(far->receive(received, enough_time), result_success);
        EXPECT_TRUE(received.is_set() && received.is_empty());
    });
}

TEST(packet_stream, gives_packets_one_by_one_or_as_they_come) {
    for (const size_t piece : {size_t{1}, SIZE_MAX}) {
        SCOPED_TRACE(piece);
        run_in_fiber([&] {
            const auto lower = make_ref<test_stream_t>();
            const auto stream = make_ref<packet_stream_t>(lower);
            lower->piece = piece;
            lower->incoming.append("\0\3one\0\3two\0\0\0\4thr"_b);
            blob_t packet;
            EXPECT_EQ(stream->receive(packet, enough_time), result_success);
            EXPECT_EQ(text_of(packet), "one");
            EXPECT_EQ(reports_of(*stream), "");

            stream->set_reading(true);
            EXPECT_EQ(reports_of(*stream), "two  ");
            lower->incoming.append("e\0\4four\0\4five"_b);
            lower->go_on();
            EXPECT_EQ(reports_of(*stream), "thre four five ");
        });
    }
}

TEST(packet_stream, waits_for_a_packet_no_longer_than_it_may) {
    run_in_fiber([] {
        const auto lower = make_ref<test_stream_t>();
        const auto stream = make_ref<packet_stream_t>(lower);
        fiber::calling_fiber().post(make_ref<fiber::number_msg_t>(1));
        blob_t packet;
        EXPECT_EQ(stream->receive(packet, 20), result_timeout);
        EXPECT_EQ(fiber::value_of(fiber::fiber_receive()), 1);

        // Nobody waits for it any more, so it is one of those that come unasked.
        lower->incoming.append("\0\1x"_b);
        stream->set_reading(true);
        EXPECT_EQ(reports_of(*stream), "x ");
    });
}

TEST(packet_stream, reports_its_end_once_after_all_that_came_before) {
    const struct {
        const char* how;
        std::string incoming;
        result_t end;
        const char* reports;
        result_t result;
    } cases[] = {
        {"closed", {"\0\1a\0\1b", 6}, result_closed, "a b close_msg_t ", result_closed},
        {"closed inside a packet", {"\0\1a\0\2b", 6}, result_closed, "a close_msg_t ", result_closed},
        {"broken",
         {"\0\1a", 3},
         result_t(result_category_t::posix, ECONNRESET),
         "a errno_104 ",
         result_t(result_category_t::posix, ECONNRESET)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.how);
        run_in_fiber([&] {
            const auto lower = make_ref<test_stream_t>();
            const auto stream = make_ref<packet_stream_t>(lower);
            lower->incoming.append(bytes_of(c.incoming));
            lower->end = c.end;
            stream->set_reading(true);
            EXPECT_EQ(reports_of(*stream), c.reports);

            blob_t packet;
            EXPECT_EQ(stream->receive(packet), c.result);
            EXPECT_EQ(stream->send("x"_b), c.result);
            lower->port_actor_t::send<close_msg_t>();
            EXPECT_EQ(reports_of(*stream), "");
        });
    }
}

// The lower stream may tell its end while packets that were read with an earlier one wait to be asked for.
TEST(packet_stream, keeps_what_it_has_read_when_the_lower_stream_ends) {
    run_in_fiber([] {
        const auto lower = make_ref<test_stream_t>();
        const auto stream = make_ref<packet_stream_t>(lower);
        lower->incoming.append("\0\1a\0\1b"_b);
        blob_t packet;
        EXPECT_EQ(stream->receive(packet, enough_time), result_success);
        lower->port_actor_t::send<error_msg_t>(result_aborted);
        EXPECT_EQ(reports_of(*stream), "");
        EXPECT_EQ(stream->receive(packet, enough_time), result_success);
        EXPECT_EQ(text_of(packet), "b");
        EXPECT_EQ(stream->receive(packet, enough_time), result_aborted);
    });
}

TEST(packet_stream, gives_the_last_packet_of_a_peer_who_goes_while_others_wait_to_leave) {
    for (const bool is_reading : {true, false}) {
        SCOPED_TRACE(is_reading);
        run_in_fiber([&] {
            const socket_pair_t pair;
            const auto stream = make_ref<packet_stream_t>(pair.near);
            stream->set_reading(is_reading);
            const auto large = mixed_bytes(65535);
            for (int i = 0; i < 400; ++i)
                EXPECT_EQ(stream->send(large), result_success);
            fiber::fiber_sleep(10);
            EXPECT_EQ(stream_write_all(*pair.far, "\0\7goodbye"_b), result_success);
            pair.far->close();
            stream->request_writable(); // which nothing will be, but nobody waits for ever
            EXPECT_TRUE(fiber::fiber_wait_for<writable_msg_t>(*stream, enough_time).message);
            EXPECT_EQ(stream->send("x"_b).category, result_category_t::posix);

            blob_t packet;
            EXPECT_EQ(stream->receive(packet, enough_time), result_success);
            EXPECT_EQ(text_of(packet), "goodbye");
            EXPECT_EQ(stream->receive(packet, enough_time).category, result_category_t::posix);
        });
    }
}

TEST(packet_stream, tells_when_all_has_left) {
    run_in_fiber([] {
        const auto lower = make_ref<test_stream_t>();
        const auto stream = make_ref<packet_stream_t>(lower);
        lower->room = 4;
        EXPECT_EQ(stream->send("one"_b), result_success);
        EXPECT_EQ(stream->send("two"_b), result_success);
        stream->request_writable();
        EXPECT_EQ(reports_of(*stream), "");
        lower->room = 100;
        lower->go_on();
        EXPECT_EQ(reports_of(*stream), "writable_msg_t ");
        EXPECT_EQ(text_of(lower->written.unread()), char_view_t("\0\3one\0\3two", 10));
        stream->request_writable();
        EXPECT_EQ(reports_of(*stream), "writable_msg_t ");
    });
}

TEST(packet_stream, still_sends_its_last_packet_when_it_goes) {
    run_in_fiber([] {
        const auto lower = make_ref<test_stream_t>();
        EXPECT_EQ(make_ref<packet_stream_t>(lower)->send("bye"_b), result_success);
        EXPECT_EQ(text_of(lower->written.unread()), char_view_t("\0\3bye", 5));
    });
}

TEST(packet_stream, goes_from_one_fiber_to_another) {
    run_in_fiber([] {
        const auto lower = make_ref<test_stream_t>();
        const auto stream = make_ref<packet_stream_t>(lower);
        lower->incoming.append("\0\1a"_b);
        stream->set_reading(true);
        fiber::fiber_sleep(20);
        stream->unbind_loop();
        lower->incoming.append("\0\1b"_b);
        lower->go_on();
        std::string reports;
        const auto next = fiber::fiber_spawn([&] {
            stream->bind_current_loop();
            reports = reports_of(*stream);
        });
        next->watch();
        fiber::fiber_receive();
        EXPECT_EQ(reports, "a b ");
    });
}

} // namespace
} // namespace vorlix
