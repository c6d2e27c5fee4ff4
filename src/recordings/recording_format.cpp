#include "recordings/recording_format.h"

#include <limits>

namespace app {

namespace {

uint8_t* write_varint(uint64_t value, uint8_t* to) {
    for (; value > 127; value >>= 7)
        *to++ = static_cast<uint8_t>(value | 128);
    *to++ = static_cast<uint8_t>(value);
    return to;
}

} // namespace

void recording_header_t::fields(record_io_t& io) {
    io.u16(version).u64(duration_ms, bytes).u32(host_records, viewer_records, digest).u64(start_us);
    io.string(remote_name).u32(remote_id).string(local_name).u32(local_id);
    if (io.writer() || version > 1)
        io.u64(flags);
}

uint32_t recorded_t::write(uint8_t* to) const {
    uint8_t* at = to + 2;
    *at++ = is_from_viewer;
    at = write_varint(size, write_varint(time_ms, at));
    const auto length = static_cast<uint32_t>(at - to);
    to[0] = 0;
    to[1] = static_cast<uint8_t>(length - 2);
    return length;
}

std::optional<recorded_t> recorded_t::read(std::span<const uint8_t> bytes, uint32_t& used) {
    byte_reader_be_t reader(bytes);
    uint16_t length = 0;
    reader.read_u16(length);
    if (length > longest || length > reader.remaining())
        return {};
    byte_reader_be_t fields(reader.read_span(length));
    recorded_t record;
    uint8_t direction = 0;
    uint64_t size = 0;
    fields.read_u8(direction);
    fields.read_varint64(record.time_ms);
    fields.read_varint64(size);
    if (fields.failed() || size > std::numeric_limits<uint32_t>::max())
        return {};
    record.is_from_viewer = direction & 1;
    record.size = static_cast<uint32_t>(size);
    used = reader.position();
    return record;
}

} // namespace app
