/*
 * Writes and reads the packets that open a session between two computers and report on it. The
 * helper for the two times looks at the flags, so each caller has to pass the flags through first.
 */
#include "relay/packets/connections.h"

namespace vorlix {

namespace {

template <class Packet>
void times(record_io_t& io, Packet& packet) {
    if (packet.flags & packet.has_first_time)
        io.u64(packet.first_time);
    if (packet.flags & packet.has_second_time)
        io.u64(packet.second_time);
}

} // namespace

void punch_response_t::content(record_io_t& io) {
    io.u16(tag).list(addresses).u32(flags);
    times(io, *this);
}

void punch_offer_t::content(record_io_t& io) {
    io.u8(flags).u32(peer_id).u16(tag).list(addresses);
    times(io, *this);
}

void connection_flags_packet_t::fields(record_io_t& io) {
    // With flags 5, version 2 sends 1 and therefore no reason, while version 3 sends 5 and the
    // reason. When reading, the received value replaces this one.
    uint16_t sent = protocol_version > 2 ? flags : flags & 1;
    io.u16(tag, sent);
    if (sent & is_refused)
        io.u16(reason);
    if (io.reader())
        flags = sent;
}

} // namespace vorlix
