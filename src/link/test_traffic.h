#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

#include "actor/timer.h"
#include "actor/wait.h"
#include "link/connection.h"

// For tests only.
namespace vorlix {

// One end of a session with as much traffic as the way takes, in both directions. One fiber may drive
// several:
//
//   while (!a.is_done() || !b.is_done()) {
//       const auto message = fiber_receive();
//       a.handle(*message);
//       b.handle(*message);
//   }
class talker_t {
public:
    talker_t(ref_ptr<connection_t> connection, uint32_t packets)
        : connection_(std::move(connection)), packets_(packets) {
        go_on();
    }

    void handle(const fiber::msg_t& message) {
        if (!connection_)
            return;
        if (const auto* const data = msg_cast<framed_stream_t::data_msg_t>(message, *connection_)) {
            is_intact_ &= received_ < packets_ && std::ranges::equal(data->packet.bytes(), packet(received_));
            bytes_ += data->packet.size();
            ++received_;
        } else if (msg_cast<framed_stream_t::send_ntf_msg_t>(message, *connection_)) {
            go_on();
        } else if (msg_cast<connection_t::reroute_msg_t>(message, *connection_)) {
            ++moves_;
        } else if (const auto* const end = msg_cast<framed_stream_t::close_msg_t>(message, *connection_)) {
            end_ = end->result;
        }
    }

    // All has been sent, and all has come.
    bool is_complete() const { return sent_ == packets_ && received_ == packets_ && is_intact_; }
    bool is_done() const { return is_complete() || end_ || !is_intact_; }
    bool is_intact() const { return is_intact_; }
    bool has_ended() const { return end_.has_value(); }
    uint32_t sent() const { return sent_; }
    uint32_t received() const { return received_; }
    uint64_t bytes() const { return bytes_; }
    uint32_t moves() const { return moves_; }
    void send_more(uint32_t packets) { // and expect as many
        packets_ += packets;
        go_on();
    }
    connection_t& connection() const { return *connection_; }
    void leave() { connection_ = nullptr; }

private:
    static constexpr uint32_t enough = 128 << 10;

    static std::vector<uint8_t> packet(uint32_t number) {
        std::vector<uint8_t> bytes(4 + number * 7919 % 60000);
        for (size_t i = 0; i < bytes.size(); ++i)
            bytes[i] = static_cast<uint8_t>(number + i * (number % 251));
        std::memcpy(bytes.data(), &number, sizeof(number));
        return bytes;
    }
    void go_on() {
        while (sent_ < packets_ && connection_->pending_output() < enough)
            connection_->write_packet(packet(sent_++));
        if (sent_ < packets_)
            connection_->request_send();
    }

    ref_ptr<connection_t> connection_;
    uint32_t packets_;
    uint32_t sent_ = 0;
    uint32_t received_ = 0;
    uint64_t bytes_ = 0;
    uint32_t moves_ = 0;
    bool is_intact_ = true;
    std::optional<result_t> end_;
};

// Until all are done, or too much time has passed.
inline bool talk(std::vector<talker_t*> talkers, deadline_t deadline = 60000) {
    fiber::timer_t end;
    end.start(deadline.left());
    while (!std::ranges::all_of(talkers, &talker_t::is_done)) {
        const auto message = fiber::fiber_receive();
        if (!message || msg_cast<fiber::timer_t::expired_msg_t>(*message, end))
            return false;
        for (talker_t* const talker : talkers)
            talker->handle(*message);
    }
    return true;
}

// While nobody reads, the sender has to wait, so the bytes on their way stay few.
inline void expect_flow_control(const ref_ptr<connection_t>& from, const ref_ptr<connection_t>& to) {
    constexpr uint32_t all = 2000, enough_for_all_buffers = 1500; // packets of 30 kB
    to->set_receiving(false);
    talker_t sender(from, all), receiver(to, all);
    EXPECT_FALSE(talk({&sender, &receiver}, 1500));
    EXPECT_LT(sender.sent(), enough_for_all_buffers);
    to->set_receiving(true);
    EXPECT_TRUE(talk({&sender, &receiver}));
    EXPECT_TRUE(sender.is_complete() && receiver.is_complete());
}

} // namespace vorlix
