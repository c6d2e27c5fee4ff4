/*
 * Decodes varints, counted bytes and text on top of the reader's fixed-width reads. Lengths go
 * through take(), which checks them before the position moves and remembers a failure, so the
 * methods here test failed_ only where they would otherwise touch their output. Varints look at
 * the bytes directly and move the position once the last group is found.
 */
#include "base/bytes/reader.h"

namespace base {

void byte_reader_t::read_bool(bool& out) {
    uint8_t byte = 0;
    read_u8(byte);
    out = byte != 0;
}

void byte_reader_t::read_varint64(uint64_t& out) {
    uint64_t value = 0;
    for (uint32_t i = 0; i < remaining(); ++i) {
        const uint8_t group = current()[i];
        // Each group holds 7 bits, lowest first: ac 02 is 44 + (2 << 7) = 300. The tenth is
        // shifted by 63 and adds one bit; a further shift would exceed the type's width.
        if (i < 10) // the surplus groups of an over-long number are passed over
            value |= uint64_t{group & 0x7Fu} << (7 * i);
        if (group < 0x80) {
            out = value;
            position_ += i + 1;
            return;
        }
    }
    fail();
}

void byte_reader_t::read_varint32(uint32_t& out) {
    // Starting from the old value lets a failed read put it back unchanged.
    uint64_t value = out;
    read_varint64(value);
    out = static_cast<uint32_t>(value);
}

void byte_reader_t::read_bytes(std::span<uint8_t> out) {
    // The cast below would cut a larger size short.
    if (out.size() > UINT32_MAX)
        return fail();
    std::ranges::copy(read_span(static_cast<uint32_t>(out.size())), out.begin());
}

std::span<const uint8_t> byte_reader_t::read_span(uint32_t count) {
    // take() has already moved past the bytes, so they begin count before the current one.
    return take(count) ? std::span(current() - count, count) : std::span<const uint8_t>();
}

std::span<const uint8_t> byte_reader_t::read_counted() {
    uint32_t count = 0;
    read_u32(count);
    return read_span(count);
}

void byte_reader_t::read_blob(blob_t& out) {
    constexpr size_t smallest_slice = 4096; // which keeps the whole source
    const auto bytes = read_counted();
    if (failed_)
        return;
    // Positions serve as offsets into the source, so it must begin where the reader's bytes do.
    if (source_ && bytes.size() >= smallest_slice)
        out = source_->slice(position_ - static_cast<uint32_t>(bytes.size()),
                             static_cast<uint32_t>(bytes.size()));
    else
        out = blob_t(bytes);
}

void byte_reader_t::read_string(string_t& out) {
    uint32_t count = 0;
    read_u32(count);
    read_string_n(out, count);
}

void byte_reader_t::read_string_n(string_t& out, uint32_t count) {
    char_view_t text = text_of(read_span(count));
    if (failed_)
        return;
    if (text.starts_with("\xEF\xBB\xBF"))
        text.remove_prefix(3);
    if (text.ends_with('\0'))
        text.remove_suffix(1);
    out = text;
}

bool byte_reader_t::can_hold(uint32_t count, uint32_t smallest_entry) {
    // In 32 bits, 0x40000000 entries of 4 bytes would come to 0 and pass.
    if (!failed_ && uint64_t{count} * smallest_entry > remaining())
        fail();
    return !failed_;
}

int byte_reader_t::peek_u8() {
    uint8_t byte = 0;
    read_u8(byte);
    if (failed_)
        return -1;
    --position_;
    return byte;
}

bool byte_reader_t::set_position(uint32_t position) {
    // The end itself is a valid position. A failure from before isn't cleared by moving.
    if (position > bytes_.size()) {
        fail();
        return false;
    }
    position_ = position;
    return true;
}

} // namespace base
