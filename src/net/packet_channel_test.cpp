#include "net/packet_channel.h"

#include <gtest/gtest.h>

#include <string>

#include "net/test_sockets.h"
#include "net/test_stream.h"

namespace vorlix {
namespace {

struct greeting_t : packet_class_t<greeting_t, 7, 0> {
    string_t text;
    void fields(record_io_t& io) override { io.string_sized(text, 8); }
};
struct farewell_t : packet_class_t<farewell_t, 8> {
    void fields(record_io_t&) override {}
};

std::string reports_of(const packet_channel_t& channel) {
    std::string text;
    for (const auto& message : receive_all()) {
        if (const auto greeting = record_cast<greeting_t>(*message, channel))
            text += "greeting:" + std::string(greeting->text.c_str()) + " ";
        else if (const auto* const blob = msg_cast<blob_msg_t>(*message, channel))
            text += std::to_string(blob->tag) + ":" + std::string(text_of(blob->bytes)) + " ";
        else
            text += std::string(message->type_name()) + " ";
    }
    return text;
}

TEST(packet_channel, writes_tags_records_and_attached_blocks) {
    greeting_t greeting;
    greeting.text = "hi";
    const struct {
        const char* what;
        callable_t<result_t(packet_channel_t&)> send;
        std::string expected;
    } cases[] = {
        {"a record", [&](auto& channel) { return channel.send(0, greeting); }, {"\0\0\7\0\2hi", 7}},
        {"bytes", [](auto& channel) { return channel.send_raw(0x102, bytes_of("abc")); }, {"\1\2abc", 5}},
        {"a record with a block",
         [&](auto& channel) { return channel.send(3, greeting, blob_t(bytes_of("xy"))); },
         {"\0\3\xFF\7\0\0\0\0\0\0\0\1\0\0\0\2xy\0\3\7\0\2hi", 25}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        run_in_fiber([&] {
            const auto lower = make_ref<test_stream_t>();
            const auto stream = make_ref<packet_stream_t>(lower);
            packet_channel_t channel(stream);
            EXPECT_EQ(c.send(channel), result_success);
            fiber::fiber_sleep(1);
            EXPECT_EQ(std::string(text_of(lower->written.unread())),
                      std::string(1, 0) + static_cast<char>(c.expected.size()) + c.expected);
            EXPECT_EQ(channel.send_raw(1, mixed_bytes(65534)), result_limit_exceeded);
        });
    }
}

TEST(packet_channel, turns_packets_into_records_and_blocks) {
    const struct {
        const char* what;
        std::string packet;
        const char* expected;
    } cases[] = {
        {"a record", {"\0\0\7\0\2hi", 7}, "greeting:hi "},
        {"bytes", {"\0\7abc", 5}, "7:abc "},
        {"no bytes", {"\0\7", 2}, "7: "},
        {"less than a tag", "\7", "packet_msg_t "},
        {"no record", {"\0\0", 2}, "packet_msg_t "},
        {"a record that is cut short", {"\0\0\7\0\2h", 6}, "packet_msg_t "},
        {"a record of another revision", {"\0\0\7\1\2hi", 7}, "packet_msg_t "},
        {"a record that nobody has announced", {"\0\0\x8", 3}, "packet_msg_t "},
    };
    run_in_fiber([&] {
        const auto lower = make_ref<test_stream_t>();
        const auto stream = make_ref<packet_stream_t>(lower);
        packet_channel_t channel(stream);
        channel.records().add<greeting_t>();
        stream->set_reading(true);
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what);
            frame_write(lower->incoming, framing_t::u16, bytes_of(c.packet));
            lower->go_on();
            EXPECT_EQ(reports_of(channel), c.expected);
        }
    });
}

TEST(packet_channel, receives_one_record_before_it_reads_on_its_own) {
    const struct {
        const char* what;
        std::string packet;
        result_t result;
    } cases[] = {
        {"a record", {"\0\0\7\0\2hi", 7}, result_success},
        {"another tag", {"\0\1\7\0\2hi", 7}, result_protocol_error},
        {"an unknown record", {"\0\0\x9", 3}, result_protocol_error},
        {"nothing", "", result_timeout},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        run_in_fiber([&] {
            const auto lower = make_ref<test_stream_t>();
            const auto stream = make_ref<packet_stream_t>(lower);
            packet_channel_t channel(stream);
            channel.records().add<greeting_t>();
            if (!c.packet.empty())
                frame_write(lower->incoming, framing_t::u16, bytes_of(c.packet));
            ref_ptr<packet_t> record;
            EXPECT_EQ(channel.receive_record(record, 50), c.result);
            EXPECT_EQ(packet_cast<greeting_t>(record).get() != nullptr, c.result.is_success());
        });
    }
}

} // namespace
} // namespace vorlix
