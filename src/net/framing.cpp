#include "net/framing.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/bytes/reader.h"
#include "base/bytes/writer.h"

namespace vorlix {

namespace {

constexpr uint32_t first_block = 64 << 10;

constexpr uint32_t width(framing_t framing) {
    return static_cast<uint32_t>(framing);
}

} // namespace

void frame_write(byte_fifo_t& fifo, framing_t framing, std::span<const uint8_t> packet) {
    fifo.reserve(packet.size() + width(framing)); // when that raises, no length is left behind
    byte_writer_be_t writer(fifo);
    if (framing == framing_t::varint)
        writer.write_varint32(static_cast<uint32_t>(packet.size()));
    else
        writer.write_u16(static_cast<uint16_t>(packet.size()));
    fifo.append(packet);
}

std::span<uint8_t> frame_reader_t::room() {
    if (state_ == state_t::length)
        return {prefix_.data() + filled_, framing_ == framing_t::varint ? 1 : width(framing_) - filled_};
    if (state_ == state_t::body && filled_ == body_.size()) {
        blob_t larger = blob_alloc(std::min(length_, 2 * filled_));
        std::ranges::copy(body_.bytes(), larger.writable());
        body_ = std::move(larger);
    }
    return {body_.writable() + filled_, body_.size() - filled_};
}

void frame_reader_t::add(uint32_t count) {
    filled_ += count;
    if (state_ == state_t::length && count > 0)
        read_length();
    if (state_ == state_t::body && filled_ == length_)
        state_ = state_t::complete;
}

uint32_t frame_reader_t::add(std::span<const uint8_t> bytes) {
    size_t taken = 0;
    while (taken < bytes.size() && !is_complete() && !is_too_long()) {
        const auto to = room();
        const size_t count = std::min(to.size(), bytes.size() - taken);
        std::memcpy(to.data(), bytes.data() + taken, count);
        add(static_cast<uint32_t>(count));
        taken += count;
    }
    return static_cast<uint32_t>(taken);
}

void frame_reader_t::read_length() {
    const bool is_varint = framing_ == framing_t::varint;
    const bool is_whole = is_varint ? prefix_[filled_ - 1] < 0x80 : filled_ == width(framing_);
    if (!is_whole && filled_ < prefix_.size())
        return;

    uint64_t length = 0;
    if (is_varint)
        byte_reader_be_t({prefix_.data(), filled_}).read_varint64(length);
    else
        for (uint32_t i = 0; i < filled_; ++i)
            length = length << 8 | prefix_[i];

    filled_ = 0;
    if (!is_whole || length > max_size_) {
        state_ = state_t::too_long;
        return;
    }
    state_ = state_t::body;
    length_ = static_cast<uint32_t>(length);
    body_ = blob_alloc(std::min(length_, first_block));
}

blob_t frame_reader_t::take() {
    state_ = state_t::length;
    filled_ = 0;
    return std::exchange(body_, {});
}

} // namespace vorlix
