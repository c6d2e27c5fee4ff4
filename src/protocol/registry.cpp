#include "protocol/registry.h"

#include "base/errors/exception.h"

namespace base {

void prot_registry_t::clear(uint32_t type) {
    if (type < makers_.size())
        makers_[type] = nullptr;
    else
        log_write_l4(log_, "there is no record type %u to remove", type);
}

ref_ptr<packet_t> prot_registry_t::read(byte_reader_t& reader) const {
    uint8_t type = 0;
    reader.read_u8(type);
    if (reader.failed())
        return nullptr;
    if (!has(type)) {
        log_write_l4(log_, "unknown record type %u, with %u bytes behind it", type, reader.remaining());
        return nullptr;
    }

    ref_ptr<packet_t> record = makers_[type]();
    try {
        record->read_body(reader);
    } catch (const prot::invalid_revision_t& error) {
        log_write_l4(log_,
                     "%S: record type %u has revision %u instead of %u",
                     error.message(),
                     type,
                     error.received_revision(),
                     error.expected_revision());
        return nullptr;
    }
    if (reader.failed()) {
        log_write_l4(log_, "a record of type %u is cut short", type);
        return nullptr;
    }
    return record;
}

bool prot_registry_t::can_read(byte_reader_t& reader) const {
    const int type = reader.peek_u8();
    if (type < 0)
        log_write_l4(log_, "no record type can be read (%i)", type);
    return type >= 0 && has(static_cast<uint8_t>(type));
}

uint32_t prot_write_typed(const packet_t& record, byte_writer_t& writer) {
    const uint32_t start = writer.size();
    writer.write_u8(record.type());
    record.write_body(writer);
    return writer.size() - start;
}

} // namespace base
