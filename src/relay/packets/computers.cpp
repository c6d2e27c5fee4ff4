/*
 * Puts the packets about aliases and computers into bytes and takes them out again, with one
 * function for both directions. Optional fields come after their flags, because a reader decides
 * by the flags that it has just read.
 */
#include "relay/packets/computers.h"

#include "base/bytes/encodings.h"
#include "base/text/format.h"

namespace vorlix {

namespace {

template <class Packet>
void new_alias(record_io_t& io, Packet& packet) {
    io.u16(packet.flags);
    if (packet.flags & packet.has_alias)
        io.string(packet.alias);
    if (packet.flags & packet.has_info)
        io.record(packet.info);
}

} // namespace

void info_notice_packet_t::fields(record_io_t& io) {
    new_alias(io, *this);
}

void register_request_t::content(record_io_t& io) {
    io.string(name_space).u32(flags);
    if (flags & has_alias)
        io.string(alias);
    if (flags & add_to_namespace)
        io.u64(namespace_id);
    if (flags & add_to_roster)
        io.u64(roster_id).list(roster_tags);
}

void register_response_t::content(record_io_t& io) {
    new_alias(io, *this);
}

// The ten bytes 00aabbccddeeff112233 are shown as 00aabbccddee. An empty fingerprint becomes --,
// and an empty alias leaves out its brackets.
string_t connect_target_t::to_string() const {
    constexpr uint32_t shown_bytes = 6;
    string_t text = string_format("%u", id);
    if (!alias.is_empty())
        text += string_format(" (%S)", alias);
    const string_t digits = fingerprint.is_empty() ? "--" : blob_to_hex(fingerprint.slice(0, shown_bytes));
    return text + string_format(" (FPR: %S)", digits);
}

void connect_target_t::fields(record_io_t& io) {
    io.u32(flags, id).string(alias).blob(fingerprint);
    if (!(flags & is_online))
        return;
    io.own_form(addresses);
    // When reading, these two hold the old values only until the next line overwrites them; the
    // endpoint is then built from what came in.
    uint32_t address = outside_address.ipv4().value();
    uint16_t port = outside_address.first_port();
    io.u32(address).u16(port);
    if (io.reader())
        outside_address = endpoint_t(ipv4_t(address), port);
}

void resolve_request_t::content(record_io_t& io) {
    io.u8(kind);
    // Only the field that fits the kind is sent, so the kind has to come first. The options follow
    // in either case.
    if (kind == kind_t::id)
        io.u32(id);
    else if (kind == kind_t::name)
        io.string(name);
    io.u32(options);
}

} // namespace vorlix
