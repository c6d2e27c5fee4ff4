#include "net/framed_stream.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "net/test_frames.h"
#include "net/test_sockets.h"
#include "net/test_stream.h"

namespace vorlix {
namespace {

struct ends_t {
    std::string reports() const {
        std::string text;
        for (const auto& message : receive_all()) {
            if (const auto* const data = msg_cast<framed_stream_t::data_msg_t>(*message, *frames))
                text += std::string(text_of(data->packet)) + " ";
            else if (const auto* const closed = msg_cast<framed_stream_t::close_msg_t>(*message, *frames))
                text += std::string(closed->result.to_string().c_str()) + " ";
            else
                text += std::string(message->type_name()) + " ";
        }
        return text;
    }

    const ref_ptr<test_stream_t> lower = make_ref<test_stream_t>();
    const ref_ptr<stream_frames_t> frames = make_ref<stream_frames_t>(lower);
};

TEST(framed_stream, sends_packets_in_order_through_a_narrow_way) {
    run_in_fiber([] {
        const ends_t ends;
        ends.lower->room = 2;
        ends.frames->write_packet(bytes_of("one"));
        ends.frames->write_packet(bytes_of("two"));
        ends.frames->request_send();
        ends.frames->request_send();
        EXPECT_EQ(ends.frames->pending_output(), 6u);
        EXPECT_EQ(ends.reports(), "");
        for (int i = 0; i < 3; ++i) {
            ends.lower->room += 3;
            ends.lower->go_on();
            fiber::fiber_sleep(1);
        }
        EXPECT_EQ(text_of(ends.lower->written.unread()), "\3one\3two");
        EXPECT_EQ(ends.reports(), "send_ntf_msg_t ");
    });
}

TEST(framed_stream, receives_while_it_is_wanted) {
    run_in_fiber([] {
        const ends_t ends;
        ends.lower->incoming.append(bytes_of("\1a\2b"));
        ends.lower->go_on();
        EXPECT_EQ(ends.reports(), "");
        ends.frames->set_receiving(true);
        EXPECT_EQ(ends.reports(), "a ");

        ends.frames->set_receiving(false);
        ends.lower->incoming.append(bytes_of("c\1d\1e"));
        ends.lower->go_on();
        EXPECT_EQ(ends.reports(), "bc ") << "the one that has begun is finished";
        ends.frames->set_receiving(true);
        EXPECT_EQ(ends.reports(), "d e ");
    });
}

// A way that always has more.
class endless_frames_t final : public framed_stream_t {
public:
    uint64_t bytes = 0; // read of it

private:
    uint32_t raw_write(std::span<const uint8_t> output) override {
        return static_cast<uint32_t>(output.size());
    }
    uint32_t raw_read(std::span<uint8_t> buffer) override {
        std::ranges::fill(buffer, 127); // packets of so many bytes
        bytes += buffer.size();
        return static_cast<uint32_t>(buffer.size());
    }
    void raw_request_send() override { post_send_ntf(); }
};

TEST(framed_stream, lets_its_owner_take_what_comes_and_hold_up_the_rest) {
    run_in_fiber([] {
        const auto frames = make_ref<endless_frames_t>();
        uint64_t taken = 0;
        frames->set_receiving(true);
        while (taken < 10'000'000) {
            const auto message = fiber::fiber_receive();
            taken += msg_cast<framed_stream_t::data_msg_t>(*message, *frames)->packet.size();
            ASSERT_LT(frames->bytes, taken + 500'000);
        }
        frames->set_receiving(false);
        receive_all();
        const uint64_t then = frames->bytes;
        fiber::fiber_sleep(20);
        EXPECT_EQ(frames->bytes, then);
        EXPECT_LT(then, taken + 500'000);
    });
}

TEST(framed_stream, slows_a_sender_whose_packets_nobody_wants) {
    run_in_fiber([] {
        const socket_pair_t pair;
        const auto near = make_ref<stream_frames_t>(pair.near), far = make_ref<stream_frames_t>(pair.far);
        const auto packet = mixed_bytes(50'000);
        for (int i = 0; i < 1000; ++i)
            near->write_packet(packet);
        far->set_receiving(true);
        EXPECT_TRUE(fiber::fiber_wait_for<framed_stream_t::data_msg_t>(*far, enough_time).message);
        far->set_receiving(false);
        size_t count = 1 + receive_all().size();
        EXPECT_LT(count, 20u);
        EXPECT_GT(near->pending_output(), 20'000'000u);
        far->set_receiving(true);
        while (count < 1000 && fiber::fiber_wait_for<framed_stream_t::data_msg_t>(*far, enough_time).message)
            ++count;
        EXPECT_EQ(count, 1000u);
    });
}

TEST(framed_stream, ends_at_a_packet_that_is_longer_than_allowed) {
    run_in_fiber([] {
        const ends_t ends;
        ends.frames->set_max_packet(3);
        ends.frames->set_receiving(true);
        ends.lower->incoming.append(bytes_of("\1a\3abc\4abcd"));
        ends.lower->go_on();
        EXPECT_EQ(ends.reports(), "a abc result_protocol_error ");
    });
}

TEST(framed_stream, reports_its_end_once) {
    const struct {
        const char* how;
        std::string incoming;
        const char* reports;
    } cases[] = {
        {"closed", "\1a", "a result_closed "},
        {"a length beyond all reason", "\1a\x81\x80\x80\x20\1b", "a result_protocol_error "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.how);
        run_in_fiber([&] {
            const ends_t ends;
            ends.frames->set_receiving(true);
            ends.lower->incoming.append(bytes_of(c.incoming));
            ends.lower->end = result_closed;
            ends.lower->go_on();
            EXPECT_EQ(ends.reports(), c.reports);
        });
    }
}

} // namespace
} // namespace vorlix
