/*
 * Writes and reads the two hello packets that begin a connection. In both, the flags come before
 * the optional fields and decide which of them are there, so the order of the blocks is the order
 * of the bytes.
 */
#include "relay/packets/greeting.h"

namespace vorlix {

void hello_packet_t::fields(record_io_t& io) {
    // Keeps two bytes of the layout: they are written as zero, and what comes in is dropped.
    uint16_t reserved = 0;
    io.u16(version).record(program).u16(reserved, flags);
    if (flags & has_name)
        io.string(name);
    if (flags & has_platform)
        io.u16(platform).string(os_text);
    if (flags & has_second_text)
        io.string(second_text);
    if (flags & has_extra_texts) {
        for (string_t& text : extra_texts)
            io.string(text);
    }
}

void server_hello_packet_t::fields(record_io_t& io) {
    io.u16(flags);
    if (flags & has_id)
        io.u32(id).string(alias);
    if (flags & has_versions)
        io.record(relay_version).list(program_versions);
    if (flags & has_info)
        io.record(info);
    if (flags & has_number)
        io.u16(number);
    if (flags & has_relay)
        io.string_sized(relay, 8);
    if (flags & has_addresses)
        io.list(addresses);
    if (flags & has_wake_devices)
        io.list(wake_devices);
    if (flags & has_network_id) {
        io.string(network_id);
        // Only a reader puts in this mark, which tells an ID that came empty from one that did not
        // come at all.
        if (io.reader() && network_id.is_empty())
            network_id = "!empty_network_id!";
    }
}

} // namespace vorlix
