/*
 * Writes and reads what a computer tells about itself and its networks. Fields that have no member
 * go through local variables, which keep their place in the bytes.
 */
#include "relay/packets/machine.h"

namespace vorlix {

void machine_info_t::fields(record_io_t& io) {
    io.u32(flags).string(host_name, user_name, operating_system).u8(address_width).string(cpu_model);
    io.u8(processors).u32(memory).string(graphics_adapter).u8(display_depth);
    // The list is cut in a copy, so that writing leaves the packet as it was: of ten monitors the
    // first eight go out. The count takes one byte.
    if (io.writer() && monitors.count() > max_monitors) {
        array_t<monitor_t> first = monitors;
        first.resize(max_monitors);
        io.list_sized(first, 8);
    } else {
        io.list_sized(monitors, 8);
    }
    for (string_t& text : texts)
        io.string(text);
    io.u16(platform);
}

void state_report_request_t::content(record_io_t& io) {
    uint64_t unused = 0;
    io.u64(unused).u32(kind);
    if (kind != 0)
        return;
    io.list(networks, [&](network_record_t& network) {
        // Written as zeros and dropped when reading, like the number at the start of the packet.
        uint64_t no_number = 0;
        uint8_t no_kind = 0;
        io.u64(no_number).u8(no_kind).blob(network.digest, network.item).string(network.text);
        io.bytes(network.gateway_maker);
    });
}

} // namespace vorlix
