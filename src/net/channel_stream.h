#pragma once

#include <array>
#include <bitset>
#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "actor/timer.h"
#include "base/bytes/fifo.h"
#include "net/chunk_reader.h"
#include "net/congestion_window.h"
#include "net/framed_stream.h"
#include "net/record_port.h"
#include "net/send_window.h"

namespace vorlix {

constexpr uint8_t first_large_channel = 3; // those before it have keys, sound and the like
constexpr uint8_t first_bulk_channel = 6;

using channel_set_t = std::bitset<channel_count>;

// How much has arrived: see congestion_window_t. A stream that has this class among its records answers. Who
// doesn't know it ignores the first mark, and gets no other.
struct way_mark_t : packet_class_t<way_mark_t, 56, 0> {
    bool is_answer = false;
    uint64_t sent = 0; // before it, by the one who asks

    void fields(record_io_t& io) override { io.boolean(is_answer).u64(sent); }
};

FIBER_NOTICE(block_limit_msg_t, (uint32_t, block_limit)); // room() or is_overfull() has changed

// Eleven channels of records over one framed stream: all that two computers exchange in a session.
//
//   write_...()  ->  a queue for each channel  ->  packets of at most one block  ->  the framed stream
//
// The lower a channel's number, the sooner its records leave. But when all that was queued before a record
// has left, it gets its share of each packet, so a channel that is always full holds up no other. The
// channels for bulk, from 6 on, share evenly what those before them leave, however much each has queued.
//
// chunk_reader_t shows what that looks like on the wire, send_window_t decides how much of it may wait here,
// and congestion_window_t how much may be on its way.
//
// The owner's fiber receives records of a known class as record_msg_t, and all others as blob_msg_t.
class channel_stream_t final : public record_port_t {
public:
    explicit channel_stream_t(ref_ptr<framed_stream_t> frames, bool start_now = true);
    ~channel_stream_t() override; // flushes

    // Of records with the same key, only the newest is sent. Those with key 0 all are.
    void write_packet(const packet_t& record, uint8_t channel, uint8_t key = 0);
    void write_block(std::span<const uint8_t> record, uint8_t channel, uint8_t key = 0);
    void flush(); // hands everything to the framed stream, for the end of a session

    // A longer record ends the stream: for as long as nobody knows who sends. At first 64 MiB.
    void set_max_record(uint32_t bytes) { reader_.set_max_record(bytes); }
    void set_also_as_blob(uint8_t type) { also_as_blob_.set(type); } // records of this type come both ways

    // From 0 to 31: the more a line carries, the higher it should be. Left alone, or set to a negative one,
    // it rises for as long as that helps. Returns the level before.
    uint32_t set_window_level(int32_t level);
    void control_congestion();                    // from now on; the first channels never wait for it
    void apply_window();                          // tells whoever fills it, by block_limit_msg_t
    void set_rate_limit(uint32_t kib_per_second); // does so too; below 10 there is none

    // The channels that may queue more. A lower one that may not stops all behind it, but one for bulk only
    // itself: so each has its own share queued.
    channel_set_t room() const { return room_; }
    uint32_t block_limit() const; // the first one that may not; 11 when all may
    // Somebody minds none of that, and 16 MiB wait. True until half has left: nothing is read from him
    // meanwhile.
    bool is_overfull() const { return is_overfull_; }
    const send_window_t& window() const { return window_; }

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
    };

    ref_ptr<fiber::msg_t> handle(ref_ptr<fiber::msg_t> message) override;

    void on_mark(const way_mark_t& mark);
    static queued_t& place_for(channel_t& channel, uint8_t key);
    void send_next();
    uint32_t send_packet(uint32_t most);
    std::array<uint32_t, channel_count> divide(uint32_t most);
    void move_part(uint32_t number, uint32_t size, byte_fifo_t& packet);
    size_t queued_below(uint32_t number) const;
    uint64_t turn_after(uint32_t number) const;
    void update_room();
    void tell_window();
    void add_record(uint8_t channel, blob_t record, messages_t& messages);

    const ref_ptr<framed_stream_t> frames_;
    std::array<channel_t, channel_count> channels_;
    std::bitset<256> also_as_blob_;

    uint64_t sent_ = 0;
    bool has_marks_ = false;
    channel_set_t room_ = channel_set_t().set();
    bool is_overfull_ = false;

    send_window_t window_;
    std::optional<congestion_window_t> on_the_way_;
    uint64_t rate_limit_ = 0; // bytes in a second
    clock_t::time_point next_send_;
    fiber::timer_t timer_{false};

    chunk_reader_t reader_;
    bool is_broken_ = false;
};

} // namespace vorlix
