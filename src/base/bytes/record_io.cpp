/*
 * Passes each field to the writer or the reader, whichever pointer is set, so one listing serves
 * both directions. Flags, counts and revisions go through local variables: a record being written
 * stays untouched, and one being read gets its value from what came in.
 */
#include "base/bytes/record_io.h"

#include "base/errors/exception.h"
#include "base/errors/log.h"

namespace base {

void record_io_t::text(string_t& field) {
    writer_ ? writer_->write_string(field) : reader_->read_string(field);
}

record_io_t& record_io_t::string_sized(string_t& field, uint32_t count_bits) {
    if (writer_)
        writer_->write_string_sized(field, count_bits);
    else
        reader_->read_string_n(field, count(0, count_bits));
    return *this;
}

void record_io_t::block(blob_t& field) {
    writer_ ? writer_->write_blob(field) : reader_->read_blob(field);
}

record_io_t& record_io_t::optional_blob(blob_t& field) {
    bool is_set = field.is_set();
    boolean(is_set);
    // When reading, is_set now holds the flag from the wire, not the state of the field.
    if (is_set)
        blob(field);
    else if (reader_)
        field.reset();
    return *this;
}

record_io_t& record_io_t::bytes(std::span<uint8_t> field) {
    writer_ ? writer_->write_bytes(field) : reader_->read_bytes(field);
    return *this;
}

record_io_t& record_io_t::result(result_t& field) {
    return u8(field.category).u32(field.code);
}

record_io_t& record_io_t::vorlix_status(result_t& field) {
    uint32_t code = field.category == result_category_t::vorlix ? field.code : 0;
    u8(code);
    if (reader_)
        field = {result_category_t::vorlix, code};
    return *this;
}

uint32_t record_io_t::count(uint32_t held, uint32_t count_bits) {
    // A width other than 8 or 16 gets the 32-bit limit here; the switch below then refuses all but
    // 32.
    const uint32_t most = count_bits == 8 ? UINT8_MAX : count_bits == 16 ? UINT16_MAX : UINT32_MAX;
    if (held > most) {
        log_write_l4(log_source_t("writer"), "a list of %u entries is cut to %u", held, most);
        held = most;
    }
    switch (count_bits) {
    case 8:
        u8(held);
        break;
    case 16:
        u16(held);
        break;
    case 32:
        u32(held);
        break;
    default:
        throw invalid_argument_exception_t("count_bits");
    }
    // With 0 the loop in list_sized makes no entries for a count that the remaining bytes can't
    // back.
    return reader_ && !reader_->can_hold(held, 1) ? 0 : held;
}

record_io_t& record_io_t::revision(uint8_t ours) {
    uint8_t received = ours;
    u8(received);
    // A read that fails leaves received equal to ours, so the comparison alone would let an empty
    // input pass.
    if (received != ours || (reader_ && reader_->failed()))
        throw prot::invalid_revision_t(ours, received);
    return *this;
}

} // namespace base
