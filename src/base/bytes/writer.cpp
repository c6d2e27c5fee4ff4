/*
 * Appends fields to the FIFO and, where noting is on, sets large blobs aside in a list instead of
 * copying them. The size that callers see covers both, so set_size and write_blob keep the two
 * parts in step.
 */
#include "base/bytes/writer.h"

#include <algorithm>

#include "base/errors/exception.h"
#include "base/errors/log.h"
#include "base/text/utf8.h"

namespace base {

uint32_t byte_writer_t::write_varint64(uint64_t value) {
    // Ten groups of 7 bits cover all 64.
    uint8_t* const start = fifo_.reserve(10);
    uint8_t* end = start;
    for (; value > 0x7F; value >>= 7)
        *end++ = static_cast<uint8_t>(value | 0x80);
    *end++ = static_cast<uint8_t>(value);
    const auto count = static_cast<uint32_t>(end - start);
    fifo_.commit(count);
    return count;
}

uint32_t byte_writer_t::set_size(uint32_t size) {
    const uint32_t old = this->size();
    noted_size_ = 0;
    // Notes past the new end stay in the list, so going forward again counts them. With 5000 bytes
    // noted at position 4, size 0 leaves the FIFO 0 bytes and 5004 gives it 4.
    for (size_t i = 0; noted_ && i < noted_->size() && (*noted_)[i].position < size; ++i)
        noted_size_ += (*noted_)[i].blob.size();
    fifo_.set_size(size - noted_size_);
    return old;
}

void byte_writer_t::write_blob(const blob_t& blob) {
    if (!noted_ || blob.size() < smallest_noted)
        return write_blob(blob.bytes());
    // Checked before the count is written, so a refusal leaves none behind.
    if (blob.size() > byte_fifo_t::max_capacity - size())
        throw out_of_memory_exception_t();
    write_u32(blob.size());
    noted_->push_back({size(), blob});
    noted_size_ += blob.size();
}

void byte_writer_t::write_blob(std::span<const uint8_t> bytes) {
    fifo_.reserve(sizeof(uint32_t) + bytes.size()); // when that raises, no count is left behind
    write_u32(static_cast<uint32_t>(bytes.size()));
    write_bytes(bytes);
}

void byte_writer_t::write_string_sized(char_view_t text, uint32_t count_bits) {
    if (count_bits == 32)
        return write_string(text);
    if (count_bits != 8 && count_bits != 16)
        throw invalid_argument_exception_t("count_bits");
    const size_t most = (1u << count_bits) - 1;
    if (text.size() > most) {
        log_write_l4(log_source_t("writer"), "a text of %u bytes is cut to %u", text.size(), most);
        // Cutting at a character can leave fewer than most bytes, so the count is taken
        // afterwards.
        text = utf8_cut(text, most);
    }
    if (count_bits == 8)
        write_u8(static_cast<uint8_t>(text.size()));
    else
        write_u16(static_cast<uint16_t>(text.size()));
    write_bytes(bytes_of(text));
}

uint32_t varint32_size(uint32_t value) {
    // Rounds up to whole groups: 300 has 9 bits and takes 2 bytes. The max gives 0 its one byte.
    return (std::max<uint32_t>(std::bit_width(value), 1) + 6) / 7;
}

} // namespace base
