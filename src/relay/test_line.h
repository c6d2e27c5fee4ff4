#pragma once

#include <gtest/gtest.h>

#include "net/test_sockets.h"
#include "relay/packet_client.h"
#include "relay/packets/all.h"

namespace vorlix {

inline ref_ptr<packet_channel_t> relay_channel(ref_ptr<stream_t> stream) {
    const auto channel = make_ref<packet_channel_t>(make_ref<packet_stream_t>(std::move(stream)));
    vorlix_channel_register_packets(channel->records());
    return channel;
}

// A client that gets its lines from the test, which has their other ends:
//
//   test_line_t line(client);
//   line.expect<alias_request_t>();
class test_client_t final : public packet_client_t {
public:
    explicit test_client_t(receivers_t& receivers, other_end_t other_end = other_end_t::relay)
        : packet_client_t(receivers, other_end, "test") {}
    ~test_client_t() override { stop(); }

    static ref_ptr<test_client_t> of_computer(receivers_t& receivers) {
        return make_ref<test_client_t>(receivers, other_end_t::computer);
    }

    ref_ptr<stream_t> next; // unbound
    bool comes_back = false;

private:
    void run() override {
        next->bind_current_loop();
        (void)serve({relay_channel(std::exchange(next, nullptr)), 3});
    }
    bool is_final(result_t) const override { return !comes_back; }
};

struct test_line_t {
    explicit test_line_t(test_client_t& client) {
        const socket_pair_t sockets;
        sockets.near->unbind_loop();
        client.next = sockets.near;
        client.start();
        channel = relay_channel(sockets.far);
    }

    template <class T>
    ref_ptr<T> expect() const { // the next packet, which has to be of this class
        ref_ptr<packet_t> packet;
        const result_t result = channel->receive_record(packet, enough_time);
        EXPECT_EQ(result, result_success) << result.to_string().c_str();
        const auto expected = packet_cast<T>(packet);
        EXPECT_TRUE(expected) << "instead of type " << int{T::packet_info.type} << " comes "
                              << (packet ? int{packet->type()} : -1);
        return expected ? expected : make_ref<T>();
    }

    void send(const packet_t& packet) const { EXPECT_EQ(channel->send(0, packet), result_success); }
    void send_data(uint32_t tag, std::span<const uint8_t> bytes) const {
        EXPECT_EQ(channel->send_raw(static_cast<uint16_t>(tag), bytes), result_success);
    }

    ref_ptr<packet_channel_t> channel;
};

} // namespace vorlix
