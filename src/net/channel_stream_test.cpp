/*
 * Tests channel_stream_t over a stream in memory, and at the end over sockets, with and without
 * TLS. The stream in memory takes nothing at first, so a test can queue records in a chosen order
 * and then let all of them out with written(). What leaves is compared byte by byte or taken apart
 * by parts(), and what the owner's fiber receives is turned into text by reports(). Each test runs
 * in a fiber, because streams and timers work by messages to it.
 */
#include "net/channel_stream.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <vector>

#include "base/errors/exception.h"
#include "net/test_frames.h"
#include "net/test_identity.h"
#include "net/test_sockets.h"
#include "net/test_stream.h"
#include "net/test_transfer.h"
#include "net/tls_stream.h"

namespace vorlix {
namespace {

struct position_t : packet_class_t<position_t, 5> {
    uint16_t x = 0;
    void fields(record_io_t& io) override { io.u16(x); }
};

// One end: a channel stream, its frames and the stream below. Nothing can leave until a test gives
// lower some room.
struct ends_t {
    ends_t() { lower->room = 0; }

    void write(char_view_t text, uint8_t channel, uint8_t key = 0) const {
        stream->write_block(bytes_of(text), channel, key);
    }
    // Looks every 5 ms and returns once the output has stopped growing. It consumes nothing, so a
    // second call returns the earlier bytes as well.
    std::string written() const { // once there is room for it
        lower->room = SIZE_MAX;
        lower->go_on();
        uint32_t size = 0;
        do
            size = lower->written.size();
        while (fiber::fiber_sleep(5) && size != lower->written.size());
        return std::string(text_of(lower->written.unread()));
    }
    struct part_t {
        uint32_t packet, channel, size;
    };
    // Undoes the wire format: the length of a packet, then for each chunk a byte for the channel,
    // the size and the bytes. The loop ends when no further length can be read.
    std::vector<part_t> parts() const {
        std::vector<part_t> parts;
        const std::string all = written();
        byte_reader_be_t reader(bytes_of(all));
        uint32_t packet_size = 0;
        reader.read_varint32(packet_size);
        for (uint32_t packet = 0; !reader.failed(); reader.read_varint32(packet_size), ++packet) {
            const uint32_t end = reader.position() + packet_size;
            while (!reader.failed() && reader.position() < end) {
                uint8_t channel = 0;
                uint32_t size = 0;
                reader.read_u8(channel);
                reader.read_varint32(size);
                reader.read_span(size);
                parts.push_back({packet, channel, size});
            }
        }
        return parts;
    }
    // Takes all messages that wait and writes them in the order of their arrival, so one
    // comparison checks contents, order and that nothing else came.
    std::string reports() const {
        std::string text;
        for (const auto& message : receive_all()) {
            if (const auto position = record_cast<position_t>(*message, *stream))
                text += "x=" + std::to_string(position->x) + " ";
            else if (const auto* const blob = msg_cast<blob_msg_t>(*message, *stream))
                text += std::to_string(blob->channel) + ":" + std::string(text_of(blob->bytes)) + " ";
            else if (const auto* const limit = msg_cast<block_limit_msg_t>(*message, *stream))
                text += "limit=" + std::to_string(limit->block_limit) + " ";
            else if (const auto* const closed = msg_cast<framed_stream_t::close_msg_t>(*message, *frames))
                text += std::string(closed->result.to_string().c_str()) + " ";
            else
                text += std::string(message->type_name()) + " ";
        }
        return text;
    }

    const ref_ptr<test_stream_t> lower = make_ref<test_stream_t>();
    const ref_ptr<stream_frames_t> frames = make_ref<stream_frames_t>(lower);
    // Declared last and so destroyed first: its destructor flushes into frames, which must still
    // be there.
    ref_ptr<channel_stream_t> stream = make_ref<channel_stream_t>(frames);
};

TEST(channel_stream, sends_the_lowest_channel_first_and_of_a_key_the_newest) {
    const struct {
        const char* what;
        callable_t<void(const ends_t&)> write;
        std::string expected; // the packet without its length
    } cases[] = {
        {"two channels",
         [](auto& ends) {
             // Channel 0 goes first though it was written second: 0, size 2, then length 1 and
             // "a". Channel 3 follows with size 5 for both of its records. The expected text
             // starts with a zero byte, so its length of 11 has to be given.
             ends.write("cc", 3);
             ends.write("a", 0);
             ends.write("b", 3);
         },
         {"\0\2\1a\3\5\2cc\1b", 11}},
        {"the same key", [](auto& ends) { ends.write("1", 2, 9), ends.write("2", 2, 9); }, "\2\2\0012"},
        {"no key", [](auto& ends) { ends.write("1", 2), ends.write("2", 2); }, "\2\4\0011\0012"},
        {"two keys",
         [](auto& ends) {
             // Each key keeps the place of its first record, and only the two from the last round
             // are left: twice length 1 and "3", 4 bytes in all.
             for (const char* text : {"1", "2", "3"})
                 ends.write(text, 2, 8), ends.write(text, 2, 9);
         },
         "\2\4\0013\0013"},
        {"a record between that may depend on the first",
         [](auto& ends) { ends.write("1", 2, 9), ends.write("!", 2), ends.write("2", 2, 9); },
         "\2\6\0011\1!\0012"},
        {"a record of a known class",
         [](auto& ends) {
             // The record is the type 5 and x with its high byte first, which reads "AB". With its
             // length of 3 in front, the chunk has 4 bytes.
             position_t position;
             position.x = 0x4142;
             ends.stream->write_packet(position, 1);
         },
         "\1\4\3\5AB"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        run_in_fiber([&] {
            const ends_t ends;
            c.write(ends);
            // All of these packets are shorter than 128 bytes, so their length is a single byte.
            EXPECT_EQ(ends.written(), static_cast<char>(c.expected.size()) + c.expected);
        });
    }
}

TEST(channel_stream, refuses_what_no_peer_would_take) {
    run_in_fiber([] {
        const ends_t ends;
        // Channels end at 10, and the record below is one byte longer than 64 MiB. Neither may
        // leave anything in a queue.
        EXPECT_THROW(ends.write("x", 11), invalid_argument_exception_t);
        EXPECT_THROW(ends.stream->write_block(std::vector<uint8_t>((64 << 20) + 1), 0), exception_t);
        EXPECT_EQ(ends.written(), "");
    });
}

TEST(channel_stream, puts_records_of_any_size_together_again) {
    run_in_fiber([] {
        const ends_t near, far;
        // Far more than one packet holds, so this record has to be put together from many chunks.
        // It is queued as 300003 bytes, and only then does the turn of channel 4 come, so the
        // small records arrive after it. The empty one must stay a record of its own.
        const std::string large(300'000, 'L');
        near.write(large, 2);
        near.write("", 4);
        near.write("small", 4);
        near.stream->flush();
        far.frames->set_receiving(true);
        far.lower->incoming.append(bytes_of(near.written()));
        far.lower->go_on();
        EXPECT_TRUE(far.reports() == "2:" + large + " 4: 4:small ");
    });
}

TEST(channel_stream, reads_records_of_known_classes) {
    for (const bool also_as_blob : {false, true}) {
        run_in_fiber([&] {
            const ends_t ends;
            ends.stream->records().add<position_t>();
            if (also_as_blob)
                ends.stream->set_also_as_blob(position_t::packet_info.type);
            ends.frames->set_receiving(true);
            // A packet of 10 bytes with a chunk of 8 for channel 1, which holds three records: a
            // whole position_t, the type 5 without its x, and the unknown type 6. The last two
            // come as blobs, and just once even where the type is wanted both ways, because no
            // object was made of them.
            ends.lower->incoming.append(bytes_of("\x0A\1\x08\3\5AB\1\5\1\6")); // the second is cut short
            ends.lower->go_on();
            EXPECT_EQ(ends.reports(), also_as_blob ? "x=16706 1:\5AB 1:\5 1:\6 " : "x=16706 1:\5 1:\6 ");
        });
    }
}

TEST(channel_stream, ends_when_what_comes_makes_no_sense) {
    // The last case has a length of 1 + (0x20 << 21), which is 64 MiB and one byte. The third has
    // a chunk of valid size, but the length in it goes on past its fifth byte.
    const struct {
        const char* what;
        std::string packet;
    } cases[] = {
        {"no such channel", "\x0B\1x"},
        {"a chunk whose size has no end", "\1\x80\x80\x80\x80\x80\x80"},
        {"a record whose length has no end", "\1\6\x80\x80\x80\x80\x80\x80"},
        {"a record beyond all reason", "\1\5\x81\x80\x80\x20x"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        run_in_fiber([&] {
            const ends_t ends;
            ends.frames->set_receiving(true);
            // The record before the bad packet must still arrive, and the one after it must not.
            for (const std::string& packet : {std::string("\2\2\1a"), c.packet, std::string("\2\2\1b")})
                frame_write(ends.lower->incoming, framing_t::varint, bytes_of(packet));
            ends.lower->go_on();
            EXPECT_EQ(ends.reports(), "2:a result_protocol_error ");
        });
    }
}

TEST(channel_stream, lets_no_channel_hold_up_another_for_ever) {
    run_in_fiber([] {
        const ends_t ends;
        // Four records of 2048 bytes, each with a length of two, make 8200 in front of channel 7,
        // so that is its turn.
        for (int i = 0; i < 4; ++i)
            ends.write(std::string(2048, '2'), 2);
        ends.write("waits", 7);
        // These come after "waits" and don't move its turn, although their channel goes before it.
        for (int i = 0; i < 20; ++i)
            ends.write(std::string(2048, '2'), 2);
        ends.write("first", 0);
        std::string order;
        uint32_t packet = 0;
        for (const auto& part : ends.parts()) {
            if (std::exchange(packet, part.packet) != part.packet)
                order += ' ';
            order += std::to_string(part.channel);
        }
        // Channel 0 leaves with the first packet. Channel 7 gets its share in the sixth, the first
        // to start with 8200 bytes or more sent, while channel 2 is still full.
        EXPECT_TRUE(order.starts_with("02 2 2 2 2 27 2 2 ")) << order;
    });
}

TEST(channel_stream, divides_the_line_evenly_among_channels_for_bulk) {
    run_in_fiber([] {
        const ends_t ends;
        ends.write(std::string(200'000, 'x'), 6);
        ends.write(std::string(3'000, 'x'), 7);
        for (int i = 0; i < 10; ++i)
            ends.write(std::string(10'000, 'x'), 8);
        // Written last, so channels 6 to 8 have their turn at 0 and each takes one share of the
        // first packet. Their next turn is at 30003, when channel 3 is empty.
        ends.write(std::string(30'000, 'x'), 3);
        std::array<uint32_t, channel_count> sent = {};
        for (const auto& part : ends.parts()) {
            sent[part.channel] += part.size;
            if (sent[3] < 30'000) {
                // The single shares from the first packet are all that bulk may have by now.
                EXPECT_LT(sent[6] + sent[7] + sent[8], 2'000u) << "that one comes first";
            } else if (part.channel == 8 && sent[8] < 100'000) {
                // Channel 7 soon runs out and leaves its share to the other two, which must stay
                // level until channel 8 is nearly done. Rounding accounts for small differences.
                EXPECT_NEAR(sent[6], sent[8], 100);
            }
        }
        // Greater and not equal, because the length of each record is counted too.
        EXPECT_GT(sent[6], 200'000u);
        EXPECT_GT(sent[7], 3'000u);
        EXPECT_GT(sent[8], 100'000u);
    });
}

TEST(channel_stream, raises_its_level_while_much_is_sent) {
    run_in_fiber([] {
        const ends_t ends;
        // A negative level leaves it to the window, and what is returned is the level before, 0 at
        // the start.
        EXPECT_EQ(ends.stream->set_window_level(-1), 0u);
        ends.write(std::string(4 << 20, 'x'), 2);
        ends.written();
        EXPECT_GT(ends.stream->window().level(), 0u);
        EXPECT_GT(ends.stream->window().throughput(), 0);
    });
}

TEST(channel_stream, tells_which_channels_may_go_on) {
    run_in_fiber([] {
        const ends_t ends;
        ends.write(std::string(20'000, 'x'), 2);
        // The queue is well above the upper mark, but nobody is told before apply_window().
        EXPECT_EQ(ends.reports(), "");
        ends.stream->apply_window(); // marks at 5461 and 10922
        EXPECT_EQ(ends.reports(), "limit=2 ");
        ends.written();
        EXPECT_EQ(ends.reports(), "limit=11 ");

        // 6002 bytes in channel 2 lie between the marks, so it keeps its room. Another 6002 in
        // channel 4 make 12004 with those in front, above 10922, and only from there on is there
        // none.
        ends.lower->room = 0;
        ends.write(std::string(6'000, 'x'), 2);
        EXPECT_EQ(ends.stream->block_limit(), 11u);
        ends.write(std::string(6'000, 'x'), 4);
        EXPECT_EQ(ends.stream->block_limit(), 4u);
    });
}

TEST(channel_stream, has_room_for_one_download_while_another_fills_its_own) {
    run_in_fiber([] {
        const ends_t ends;
        ends.stream->apply_window();
        const auto room_after = [&](uint8_t channel) {
            ends.write(std::string(12'000, 'x'), channel);
            return ends.stream->room().to_string();
        };
        // The text starts with channel 10 and ends with channel 0. Each record is queued as 12002
        // bytes, above the upper mark: in 6 and 8 that stops only the channel itself, in 3 also
        // all behind it.
        EXPECT_EQ(room_after(6), "11110111111");
        EXPECT_EQ(room_after(8), "11010111111");
        EXPECT_EQ(room_after(3), "00000000111");
        // The second message repeats the limit, since only the room of channel 8 has changed.
        EXPECT_EQ(ends.reports(), "limit=6 limit=6 limit=3 ");
        ends.written();
        EXPECT_TRUE(ends.stream->room().all());
    });
}

TEST(channel_stream, tells_when_far_too_much_is_queued_and_when_half_has_left) {
    run_in_fiber([] {
        const ends_t ends;
        ends.write(std::string(40 << 20, 'x'), 7); // a single picture isn't too much
        for (int i = 0; i < 16; ++i) {
            EXPECT_FALSE(ends.stream->is_overfull());
            ends.write(std::string(1 << 20, 'x'), 8);
        }
        // The picture is the largest record at a front and isn't counted. The 16 others, with
        // their lengths, are just above 16 MiB; after 15 it was still less.
        EXPECT_TRUE(ends.stream->is_overfull());
        EXPECT_EQ(ends.reports(), "limit=11 ");
        // About 7.5 MiB leave channel 8, so some 8.5 are left, more than the half at which the
        // state ends.
        ends.lower->room = 15 << 20; // half of it for the picture
        ends.lower->go_on();
        fiber::fiber_sleep(100);
        EXPECT_TRUE(ends.stream->is_overfull());
        ends.written();
        EXPECT_FALSE(ends.stream->is_overfull());
        // No marks apply here, so all channels keep their room, and the message tells only that
        // the stream is no longer overfull.
        EXPECT_EQ(ends.reports(), "limit=11 ");
    });
}

TEST(channel_stream, lets_little_be_on_its_way_and_keys_never_wait_for_that) {
    run_in_fiber([] {
        const ends_t near, far;
        near.lower->room = far.lower->room = SIZE_MAX;
        for (const ends_t* const ends : {&near, &far}) {
            ends->frames->set_receiving(true);
            ends->stream->records().add<way_mark_t>();
        }
        // Carries everything written so far to the other end and returns what its owner gets. The
        // bytes are consumed, or the next call would deliver them twice.
        const auto move = [](const ends_t& from, const ends_t& to) {
            from.written();
            to.lower->incoming.append(from.lower->written.unread());
            from.lower->written.consume(from.lower->written.size());
            to.lower->go_on();
            return to.reports();
        };
        near.stream->control_congestion();
        // The far end answers the mark by itself, and the near one takes the answer in: neither
        // owner sees either.
        EXPECT_EQ(move(near, far), "") << "a mark is nobody's record";
        EXPECT_EQ(move(far, near), "");

        near.write(std::string(1'000'000, 'x'), 8);
        near.written();
        // No answer has come since, so most of the record has to wait. The key below passes it all
        // the same, as channel 1 is before first_large_channel.
        EXPECT_LT(near.lower->written.size(), 50'000u);
        near.write("key", 1);
        EXPECT_EQ(move(near, far), "1:key ");
        // Each round brings data over and an answer back, which lets more out. It ends when the
        // large record is complete, with near's output just emptied by move().
        for (int i = 0; i < 100 && move(near, far).empty(); ++i)
            move(far, near);
        EXPECT_EQ(near.lower->written.size(), 0u);
    });
}

TEST(channel_stream, keeps_to_its_rate_limit) {
    run_in_fiber([] {
        const ends_t ends;
        ends.stream->set_window_level(31); // a single block would take half a second
        ends.stream->set_rate_limit(100);
        ends.lower->room = SIZE_MAX;
        const auto start = std::chrono::steady_clock::now();
        ends.write(std::string(10'000'000, 'x'), 2);
        fiber::fiber_sleep(300);
        const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start;
        EXPECT_GT(ends.lower->written.size(), 5'000u);
        // 100 KiB are 102400 bytes. For the 0.3 seconds of sleep, and 0.2 to spare, that allows
        // about 51200.
        EXPECT_LT(ends.lower->written.size(), 102'400 * (elapsed.count() + 0.2));
        // Below 10 there is no limit, but a timer that was started under the old one has to expire
        // before sending goes on.
        ends.stream->set_rate_limit(9);
        fiber::fiber_sleep(100); // until its timer
        EXPECT_GT(ends.written().size(), 10'000'000u);
    });
}

TEST(channel_stream, still_sends_what_is_queued_when_it_goes) {
    run_in_fiber([] {
        ends_t ends;
        ends.write(std::string(10'000, 'x'), 2);
        // Its destructor hands the queue to the frames, which ends still holds, so the bytes can
        // leave after the stream has gone.
        ends.stream = nullptr;
        EXPECT_GT(ends.written().size(), 10'000u);
    });
}

TEST(channel_stream, carries_a_large_transfer_and_small_records_at_once) {
    for (const bool is_encrypted : {false, true}) {
        SCOPED_TRACE(is_encrypted);
        run_in_fiber([&] {
            const auto credentials = test_identity_t().credentials();
            const auto open = [&](ref_ptr<stream_t> connection, bool is_client) {
                if (!is_encrypted)
                    return connection;
                const auto encrypted = make_ref<tls_stream_t>(*credentials);
                encrypted->set_base(std::move(connection));
                EXPECT_EQ(encrypted->start(is_client, enough_time), result_success);
                return ref_ptr<stream_t>(encrypted);
            };
            const socket_pair_t pair;
            result_t sent;
            // The near end changes hands: it is let go here before the sender's fiber exists, and
            // bound again there before its first use. Both ends need a fiber of their own, since
            // each waits for the other in the TLS handshake.
            pair.near->unbind_loop();
            const auto sender = fiber::fiber_spawn([&] {
                pair.near->bind_current_loop();
                sent = send_transfer(open(pair.near, true), 10 << 20);
            });
            sender->watch();
            const transfer_t transfer = receive_transfer(open(pair.far, false));
            // The sender writes to a variable of this fiber, so its result may be read, and the
            // variable may go, only after it has quit. watch() above makes it report that.
            fiber::fiber_wait_for<fiber::quit_info_msg_t>(*sender);
            EXPECT_EQ(sent, result_success);
            EXPECT_EQ(transfer.result, result_success);
            EXPECT_GE(transfer.bytes, 10u << 20);
            EXPECT_GT(transfer.delays.size(), 1u);
        });
    }
}

} // namespace
} // namespace vorlix
