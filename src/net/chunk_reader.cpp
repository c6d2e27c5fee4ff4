/*
 * Cuts a stream of packets into chunks and hands their bytes to the record reader of each chunk's
 * channel. All state lasts from call to call, so a packet may end within a head, a chunk or a
 * record, and packets must come in order and without gaps.
 */
#include "net/chunk_reader.h"

#include <algorithm>

#include "base/bytes/reader.h"

namespace vorlix {

bool chunk_reader_t::read(std::span<const uint8_t> packet, const on_record_t& on_record) {
    while (!packet.empty()) {
        if (chunk_left_ > 0) {
            const auto bytes = packet.first(std::min<size_t>(packet.size(), chunk_left_));
            if (!read_chunk(bytes, on_record))
                return false;
            chunk_left_ -= static_cast<uint32_t>(bytes.size());
            packet = packet.subspan(bytes.size());
            continue;
        }
        head_[head_size_++] = packet.front();
        packet = packet.subspan(1);
        if (head_[0] >= channel_count)
            return false;
        // The channel alone is below 0x80, too, and would pass for the end of the size.
        if (head_size_ == 1)
            continue;
        if (head_[head_size_ - 1] < 0x80) {
            byte_reader_be_t({head_.data() + 1, head_size_ - 1}).read_varint32(chunk_left_);
            // Only the count is reset: read_chunk() takes the channel from head_[0] until the
            // chunk ends.
            head_size_ = 0;
        } else if (head_size_ == head_.size()) {
            return false;
        }
    }
    return true;
}

bool chunk_reader_t::read_chunk(std::span<const uint8_t> bytes, const on_record_t& on_record) {
    frame_reader_t& reader = records_[head_[0]];
    while (!bytes.empty() && !reader.is_too_long()) {
        bytes = bytes.subspan(reader.add(bytes));
        if (reader.is_complete())
            on_record(head_[0], reader.take());
    }
    return !reader.is_too_long();
}

} // namespace vorlix
