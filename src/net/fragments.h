#pragma once

#include <chrono>
#include <cstdint>
#include <list>
#include <map>
#include <span>
#include <vector>

#include "actor/message.h"
#include "base/errors/log.h"
#include "net/endpoint.h"

namespace vorlix {

FIBER_MSG(fragment_data_t, (blob_t, data), (endpoint_t, sender)); // a message that has arrived whole

// Carries messages that may be larger than a datagram: cuts them into fragments, and joins those that other
// computers have sent. All integers are big-endian.
//
//   u8 'B'    u64 the message's number    u16 index    u16 count    u32 size    that part of the message
//
// Anyone can send fragments. What isn't completed in time is dropped, and when there is too much of it, the
// oldest message.
class fragment_assembler_t {
public:
    static constexpr uint32_t max_pending_messages = 256;
    static constexpr uint32_t max_pending_bytes = 16u << 20;

    explicit fragment_assembler_t(uint32_t max_fragment,
                                  std::chrono::milliseconds time_to_complete = std::chrono::seconds(10))
        : max_fragment_(max_fragment), time_to_complete_(time_to_complete) {}

    // The datagrams to send, in their order. None for an empty message, and for one of more than 65535
    // fragments.
    std::vector<blob_t> split(std::span<const uint8_t> message) const;

    // False when the datagram is no fragment, or a wrong one. When it completes a message, the calling fiber
    // gets that as fragment_data_t.
    bool receive(std::span<const uint8_t> datagram, const endpoint_t& sender);

private:
    using clock_t = std::chrono::steady_clock;

    struct message_t {
        uint64_t id;
        uint16_t count;
        endpoint_t sender;
        clock_t::time_point begin;
        std::map<uint16_t, blob_t> fragments = {}; // by their index
        uint32_t size = 0;                         // what they take here
    };

    void drop_oldest();
    void remove(std::list<message_t>::iterator message);

    log_source_t log_{"fragments"};
    const uint32_t max_fragment_;
    const std::chrono::milliseconds time_to_complete_;
    std::list<message_t> pending_; // the oldest first
    uint32_t pending_bytes_ = 0;
};

} // namespace vorlix
