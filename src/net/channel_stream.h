#pragma once

#include <array>
#include <bitset>
#include <chrono>
#include <cstdint>
#include <deque>
#include <span>
#include <vector>

#include "actor/timer.h"
#include "base/bytes/fifo.h"
#include "net/framed_stream.h"
#include "net/framing.h"
#include "net/record_port.h"

namespace vorlix {

FIBER_NOTICE(block_limit_msg_t, (uint32_t, block_limit)); // channels from this one on shall queue no more

// Eleven channels of records over one framed stream: all that two computers exchange in a session.
//
//   write_...()  ->  a queue for each channel  ->  packets of at most one block  ->  the framed stream
//
// The lower a channel's number, the sooner its records leave. But when all that was queued before a record
// has left, it gets its share of each packet, so a channel that is always full holds up no other.
//
// On the wire, a packet is a row of chunks {u8 channel, varint size, bytes}. The chunks of a channel make up
// its stream of records, each behind its length as a varint.
//
// The owner's fiber receives records of a known class as record_msg_t, and all others as blob_msg_t.
class channel_stream_t final : public record_port_t {
public:
    static constexpr uint8_t channel_count = 11;

    explicit channel_stream_t(ref_ptr<framed_stream_t> frames, bool start_now = true);
    ~channel_stream_t() override; // flushes

    // Of records with the same key, only the newest is sent. Those with key 0 all are.
    void write_packet(const packet_t& record, uint8_t channel, uint8_t key = 0);
    void write_block(std::span<const uint8_t> record, uint8_t channel, uint8_t key = 0);
    void flush(); // hands everything to the framed stream, for the end of a session

    void set_also_as_blob(uint8_t type) { also_as_blob_.set(type); } // records of this type come both ways

    // From 0 to 31: the more a line carries, the higher it should be. Left alone, or set to a negative one,
    // it rises for as long as that helps. Returns the level before.
    uint32_t set_window_level(int32_t level);
    void apply_window();                          // tells whoever fills it, by block_limit_msg_t
    void set_rate_limit(uint32_t kib_per_second); // does so too; below 10 there is none

    uint32_t block_limit() const { return block_limit_; }
    uint32_t window() const { return (level_ + 1) * 8192; }
    uint32_t block_size() const;
    uint32_t lower_mark() const { return window() * 2 / 3; }
    uint32_t upper_mark() const { return window() * 4 / 3; }
    double throughput() const { return throughput_; } // bytes in a millisecond, as last measured

private:
    using clock_t = std::chrono::steady_clock;
    using messages_t = std::vector<ref_ptr<fiber::msg_t>>;

    struct queued_t {
        uint8_t key;
        byte_fifo_t bytes; // its length and the record, or what hasn't left yet
        bool has_begun = false;
    };
    struct channel_t {
        std::deque<queued_t> queue;
        size_t size = 0;   // of all that is queued
        uint64_t turn = 0; // when sent_ has come so far, what was queued before has left
        frame_reader_t reader{framing_t::varint};
    };

    ref_ptr<fiber::msg_t> handle(ref_ptr<fiber::msg_t> message) override;

    static queued_t& place_for(channel_t& channel, uint8_t key);
    void send_next();
    uint32_t send_packet(uint32_t most);
    std::array<uint32_t, channel_count> divide(uint32_t most);
    void move_part(uint32_t number, uint32_t size, byte_fifo_t& packet);
    size_t queued_below(uint32_t number) const;
    void update_block_limit();
    void adapt_level(uint32_t sent);
    uint32_t change_level(uint32_t level);

    bool receive(std::span<const uint8_t> packet, messages_t& messages);
    bool receive_chunk(std::span<const uint8_t> bytes, messages_t& messages);
    void add_record(blob_t record, messages_t& messages);

    const ref_ptr<framed_stream_t> frames_;
    std::array<channel_t, channel_count> channels_;
    std::bitset<256> also_as_blob_;

    uint64_t sent_ = 0;
    bool has_marks_ = false;
    uint32_t block_limit_ = channel_count;

    uint32_t level_ = 0;
    bool is_level_fixed_ = false;
    uint32_t full_blocks_ = 0; // sent in a row, since
    clock_t::time_point first_full_block_;
    double throughput_ = 0;
    std::array<double, 32> best_throughput_ = {}; // at each level

    uint64_t rate_limit_ = 0; // bytes in a second
    clock_t::time_point next_send_;
    fiber::timer_t timer_{false};

    // What has come of a chunk's head, then how much is missing of its bytes.
    std::array<uint8_t, 6> head_ = {};
    uint32_t head_size_ = 0;
    uint32_t chunk_left_ = 0;
    bool is_broken_ = false;
};

} // namespace vorlix
