#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "base/bytes/blob.h"
#include "base/containers/callable.h"
#include "net/framing.h"

namespace vorlix {

constexpr uint8_t channel_count = 11; // over one connection of two computers

// Takes the packets of such a connection apart, and puts the records of each channel together again.
//
//   packets   ->  chunks {u8 channel, varint size, bytes}  ->  each channel's records, behind their lengths
//
// Packets, chunks and records end independently of each other.
class chunk_reader_t {
public:
    using on_record_t = callable_t<void(uint8_t channel, blob_t record)>;

    bool read(std::span<const uint8_t> packet, const on_record_t& on_record); // false: it makes no sense
    void set_max_record(uint32_t bytes) {
        for (frame_reader_t& reader : records_)
            reader.set_max_size(bytes);
    }

private:
    bool read_chunk(std::span<const uint8_t> bytes, const on_record_t& on_record);

    struct record_reader_t : frame_reader_t {
        record_reader_t() : frame_reader_t(framing_t::varint) {}
    };
    std::array<record_reader_t, channel_count> records_;

    // What has come of a chunk's head, then how much is missing of its bytes.
    std::array<uint8_t, 6> head_ = {};
    uint32_t head_size_ = 0;
    uint32_t chunk_left_ = 0;
};

} // namespace vorlix
