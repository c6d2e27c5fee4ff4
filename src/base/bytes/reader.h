#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>

#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"

namespace base {

// Reads what a byte_writer_t of the same order wrote, from bytes that it borrows and that a stranger may have
// sent. A read that finds too few bytes marks the reader as failed, stays where it was and leaves its output
// untouched (a bool becomes false). From then on only varints are still read. So a record reads all its
// fields and asks failed() once.
class byte_reader_t {
public:
    bool failed() const { return failed_; }
    void share(const blob_t& source) { source_ = &source; } // it has the bytes: large blobs are slices of it

    void read_bool(bool& out); // any byte but 0 is true
    void read_u8(uint8_t& out) { read_number(out); }
    void read_u16(uint16_t& out) { read_number(out); }
    void read_u32(uint32_t& out) { read_number(out); }
    void read_u64(uint64_t& out) { read_number(out); }

    void read_varint32(uint32_t& out);
    void read_varint64(uint64_t& out);

    template <class T>
    void read_number(T& out) { // the fixed-width ones above, and signed ones
        if (!take(sizeof(T)))
            return;
        uint8_t bytes[sizeof(T)];
        std::memcpy(bytes, current() - sizeof(T), sizeof(T));
        if (sizeof(T) > 1 && swaps_)
            std::reverse(bytes, bytes + sizeof(T));
        std::memcpy(&out, bytes, sizeof(T));
    }

    void read_bytes(std::span<uint8_t> out);
    std::span<const uint8_t> read_span(uint32_t count); // borrowed; empty when there are too few
    std::span<const uint8_t> read_counted();            // the same behind a u32 count
    void read_blob(blob_t& out);                        // u32 count, then the bytes, copied
    void read_string(string_t& out);
    void read_string_n(string_t& out, uint32_t count); // without a byte-order mark in front and a NUL behind

    // For a list that follows: false, and the reader has failed, when the bytes left can't hold count entries
    // of at least this size. Ask before making room for them.
    bool can_hold(uint32_t count, uint32_t smallest_entry);

    int peek_u8(); // -1 at the end, and the reader has failed
    const uint8_t* current() const { return bytes_.data() + position_; }
    uint32_t remaining() const { return static_cast<uint32_t>(bytes_.size()) - position_; }
    uint32_t position() const { return position_; }
    bool set_position(uint32_t position); // beyond the end it fails

    void fail() { failed_ = true; } // as a short read does; for a record that finds nonsense

protected:
    byte_reader_t(std::span<const uint8_t> bytes, std::endian order)
        : bytes_(bytes.first(std::min<size_t>(bytes.size(), UINT32_MAX))),
          swaps_(order != std::endian::native) {}

private:
    bool take(uint32_t count) { // false, and failed, when they aren't there
        if (failed_ || count > remaining()) {
            fail();
            return false;
        }
        position_ += count;
        return true;
    }

    std::span<const uint8_t> bytes_;
    uint32_t position_ = 0;
    const bool swaps_;
    const blob_t* source_ = nullptr;
    bool failed_ = false;
};

class byte_reader_be_t : public byte_reader_t {
public:
    explicit byte_reader_be_t(std::span<const uint8_t> bytes) : byte_reader_t(bytes, std::endian::big) {}
    explicit byte_reader_be_t(const byte_fifo_t& fifo)
        : byte_reader_be_t(fifo.unread()) {} // consumes nothing
};

class byte_reader_le_t : public byte_reader_t {
public:
    explicit byte_reader_le_t(std::span<const uint8_t> bytes) : byte_reader_t(bytes, std::endian::little) {}
    explicit byte_reader_le_t(const byte_fifo_t& fifo) : byte_reader_le_t(fifo.unread()) {}
};

} // namespace base
