/*
 * Tests the waiting calls and the FIFO functions over a pair of connected sockets. A million bytes
 * serve to fill the line, so that writes stop halfway and the waiting really happens. Where both
 * ends have to act at once, the far one moves to a second fiber.
 */
#include "net/stream.h"

#include <gtest/gtest.h>

#include <vector>

#include "net/test_sockets.h"

namespace vorlix {
namespace {

using fiber::calling_fiber;

TEST(stream, waits_for_exactly_what_it_was_asked_and_leaves_all_else_in_order) {
    run_in_fiber([] {
        const socket_pair_t pair;
        const auto sent = mixed_bytes(1'000'000);
        // A stream belongs to one fiber: this one lets go of it before the reader binds it to its
        // own.
        pair.far->unbind_loop();
        const auto reader = fiber::fiber_spawn([&] {
            pair.far->bind_current_loop();
            // Makes the near end readable while its owner is still writing, so that a notice comes
            // which the writer doesn't wait for.
            EXPECT_EQ(stream_write_all(*pair.far, bytes_of("hello")), result_success);
            fiber::fiber_sleep(20); // the writer is stuck by now
            std::vector<uint8_t> received(sent.size());
            EXPECT_EQ(stream_read_exact(*pair.far, received, enough_time), result_success);
            EXPECT_TRUE(received == sent);
        });
        // The messages 1 and 2 frame the long write. The notice for reading has to turn up between
        // them, neither swallowed by the wait nor moved.
        calling_fiber().post(make_ref<fiber::number_msg_t>(1));
        pair.near->request_readable();
        EXPECT_EQ(stream_write_all(*pair.near, sent, enough_time), result_success);
        calling_fiber().post(make_ref<fiber::number_msg_t>(2));

        EXPECT_EQ(fiber::value_of(fiber::fiber_receive()), 1);
        const auto readable = fiber::fiber_receive();
        EXPECT_TRUE(msg_cast<readable_msg_t>(*readable, *pair.near));
        EXPECT_EQ(fiber::value_of(fiber::fiber_receive()), 2);
        // The reader uses pair and sent by reference, so they have to last until it has ended.
        reader->watch();
        fiber::fiber_receive();
    });
}

TEST(stream, stops_waiting_at_the_deadline_or_when_the_other_end_closes) {
    run_in_fiber([] {
        const socket_pair_t pair;
        uint8_t text[5] = {};
        EXPECT_EQ(stream_write_all(*pair.far, bytes_of("he")), result_success);
        // Two of five bytes have come. The timeout doesn't take them back: they are still in text
        // further down.
        EXPECT_EQ(stream_read_exact(*pair.near, text, 50), result_timeout);
        // Nobody reads at the far end, so the line fills up and the rest can't leave in time.
        EXPECT_EQ(stream_write_all(*pair.near, mixed_bytes(1'000'000), 50), result_timeout);
        pair.far->close();
        // The far end closes with much unread, so any failure will do here, not just
        // result_closed.
        EXPECT_FALSE(stream_read_exact(*pair.near, text, enough_time).is_success());
        EXPECT_EQ(text_of({text, 2}), "he");
        EXPECT_FALSE(stream_write_all(*pair.near, bytes_of("x"), enough_time).is_success());
    });
}

TEST(stream, moves_as_much_as_goes_between_a_fifo_and_the_other_end) {
    run_in_fiber([] {
        const socket_pair_t pair;
        byte_fifo_t out, in;
        const auto sent = mixed_bytes(1'000'000);
        out.append(sent);
        EXPECT_EQ(stream_write_from_fifo(*pair.near, out), result_success);
        // What has left the FIFO is what the far end can expect, however much the system took.
        const uint32_t first = static_cast<uint32_t>(sent.size()) - out.size();
        EXPECT_GT(first, 0u);
        EXPECT_GT(out.size(), 0u);

        while (in.size() < first) {
            // One request brings one notice, and a read takes at most 1000 bytes, so each round
            // asks again.
            pair.far->request_readable();
            ASSERT_EQ(stream_wait_for<readable_msg_t>(*pair.far, enough_time), result_success);
            uint32_t count = 0;
            const uint32_t before = in.size();
            EXPECT_EQ(stream_read_into_fifo(*pair.far, in, 1000, &count), result_success);
            EXPECT_EQ(in.size(), before + count);
            EXPECT_LE(count, 1000u);
        }
        EXPECT_EQ(blob_t(in.unread()), blob_t({sent.data(), first}));
        // The line is empty now, but still open: the read succeeds and adds nothing.
        EXPECT_EQ(stream_read_into_fifo(*pair.far, in, 1000), result_success);
        EXPECT_EQ(in.size(), first);
    });
}

} // namespace
} // namespace vorlix
