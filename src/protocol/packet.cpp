#include "protocol/packet.h"

#include "base/errors/log.h"

namespace base {

// Here rather than in each of the many classes.
packet_t::packet_t(const packet_info_t& info) : info_(&info) {}
packet_t::~packet_t() = default;

void packet_t::write_body(byte_writer_t& writer) const {
    const_cast<packet_t*>(this)->body(record_io_t(writer)); // which changes nothing when it writes
}

void packet_t::read_body(byte_reader_t& reader) {
    body(record_io_t(reader));
}

void packet_t::body(record_io_t io) {
    if (info_->revision != packet_info_t::no_revision)
        io.revision(static_cast<uint8_t>(info_->revision));
    fields(io);
}

void packet_t::fields(record_io_t& /*io*/) {
    log_write_l1(log_source_t("packet"), "records of type %u have no body", type());
}

uint32_t packet_t::sub_id() const {
    const uint8_t* const field = const_cast<packet_t*>(this)->sub_id_field();
    return field ? *field : no_sub_id;
}

void packet_t::set_sub_id(uint8_t id) {
    if (uint8_t* const field = sub_id_field())
        *field = id;
}

} // namespace base
