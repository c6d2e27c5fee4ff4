#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"
#include "base/names.h"

namespace vorlix {

// What stands in front of each packet in a stream of bytes: its length, which doesn't count itself. The
// number is how many bytes that takes at most.
enum class framing_t : uint8_t {
    u16 = 2,    // the highest byte first
    varint = 5, // the lowest first
};

void frame_write(byte_fifo_t& fifo, framing_t framing, std::span<const uint8_t> packet);

// Puts packets together again, however their bytes arrive:
//
//   reader.add(stream.read(reader.room()));
//   if (reader.is_complete())
//       use(reader.take());
//
// The length comes from a stranger, so memory grows with the bytes that follow it.
class frame_reader_t {
public:
    static constexpr uint32_t default_max_size = 64 << 20;

    explicit frame_reader_t(framing_t framing) : framing_(framing) {}
    void set_max_size(uint32_t bytes) { max_size_ = bytes; }

    std::span<uint8_t> room(); // within the packet in progress
    void add(uint32_t count);  // so many bytes have come there
    // For bytes that lie elsewhere. Takes them up to the end of the packet, and returns how many it took.
    uint32_t add(std::span<const uint8_t> bytes);

    bool has_begun() const { return filled_ > 0 || state_ != state_t::length; }
    bool is_complete() const { return state_ == state_t::complete; }
    bool is_too_long() const { return state_ == state_t::too_long; } // and no other packet will come
    blob_t take();

private:
    enum class state_t { length, body, complete, too_long };

    void read_length();

    framing_t framing_;
    uint32_t max_size_ = default_max_size;
    state_t state_ = state_t::length;
    std::array<uint8_t, 5> prefix_ = {};
    uint32_t length_ = 0;
    uint32_t filled_ = 0; // of the prefix, then of the body
    blob_t body_;         // as much of it as there is memory for yet
};

} // namespace vorlix
