#include "relay/packets/connections.h"

#include "base/text/format.h"

namespace vorlix {

string_t connection_flags_to_string(uint32_t flags) {
    string_t text;
    for (uint32_t bit = 0; bit < 32; ++bit) {
        if (!(flags & uint32_t{1} << bit))
            continue;
        if (!text.is_empty())
            text += " ";
        text += bit == 0 ? "direct" : bit == 1 ? "scam" : string_format("%u", bit);
    }
    return text.is_empty() ? "none" : text;
}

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
    uint16_t sent = protocol_version > 2 ? flags : flags & 1;
    io.u16(tag, sent);
    if (sent & is_refused)
        io.u16(reason);
    if (io.reader())
        flags = sent;
}

} // namespace vorlix
