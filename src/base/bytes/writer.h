#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "base/bytes/blob.h"
#include "base/bytes/fifo.h"

namespace base {

// Appends the fields of a record to a FIFO. Which byte order a format uses is part of the format:
// byte_writer_be_t for everything on a network, byte_writer_le_t for some stored records.
//
//   u8, bool           1 byte
//   u16, u32, u64      2, 4, 8 bytes in the writer's order
//   varint             groups of 7 bits, lowest first, bit 7 set on all but the last byte
//   string, blob       u32 count, then the bytes
//
// A record's length is patched in when its body stands: write a placeholder, remember size(), write the body,
// set_size() back to the placeholder, write the length, set_size() forward to the end.
class byte_writer_t {
public:
    // Where a record goes on from here to a place of its own, large blobs needn't be copied into the FIFO
    // first: they are only noted, with the number of bytes that were written before them. They still count in
    // size().
    struct noted_t {
        uint32_t position;
        blob_t blob;
    };
    static constexpr uint32_t smallest_noted = 4096;
    void note_blobs(std::vector<noted_t>& noted) { noted_ = &noted; } // an empty list; the FIFO is empty, too

    void write_bool(bool value) { write_u8(value); }
    void write_u8(uint8_t value) { write_number(value); }
    void write_u16(uint16_t value) { write_number(value); }
    void write_u32(uint32_t value) { write_number(value); }
    void write_u64(uint64_t value) { write_number(value); }

    template <class T>
    void write_number(T value) {
        uint8_t* const to = fifo_.reserve(sizeof(T));
        std::memcpy(to, &value, sizeof(T));
        if (sizeof(T) > 1 && swaps_)
            std::reverse(to, to + sizeof(T));
        fifo_.commit(sizeof(T));
    }

    uint32_t write_varint32(uint32_t value) { return write_varint64(value); } // both return the bytes written
    uint32_t write_varint64(uint64_t value);

    void write_bytes(std::span<const uint8_t> bytes) { fifo_.append(bytes); } // no count
    void write_blob(std::span<const uint8_t> bytes);
    void write_blob(const blob_t& blob);
    void write_string(char_view_t text) { write_blob(bytes_of(text)); }
    // With a count of 8, 16 or 32 bits. A text that is too long for it is cut at a character and logged.
    void write_string_sized(char_view_t text, uint32_t count_bits);

    uint32_t size() const { return fifo_.size() + noted_size_; }
    uint32_t set_size(uint32_t size); // returns the old one

protected:
    byte_writer_t(byte_fifo_t& fifo, std::endian order) : fifo_(fifo), swaps_(order != std::endian::native) {}

private:
    byte_fifo_t& fifo_;
    const bool swaps_;
    std::vector<noted_t>* noted_ = nullptr;
    uint32_t noted_size_ = 0; // of those before the end
};

class byte_writer_be_t : public byte_writer_t {
public:
    explicit byte_writer_be_t(byte_fifo_t& fifo) : byte_writer_t(fifo, std::endian::big) {}
};

class byte_writer_le_t : public byte_writer_t {
public:
    explicit byte_writer_le_t(byte_fifo_t& fifo) : byte_writer_t(fifo, std::endian::little) {}
};

uint32_t varint32_size(uint32_t value); // the bytes that it takes

} // namespace base
