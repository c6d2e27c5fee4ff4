#include "relay/packets/waking.h"

namespace vorlix {

namespace {

void mac_list(record_io_t& io, array_t<mac_address_t>& macs) {
    io.list(macs, [&](mac_address_t& mac) { io.bytes(mac.bytes); });
}

} // namespace

void wake_packet_t::fields(record_io_t& io) {
    io.u8(kind);
    if (kind != kind_t::wake && kind != kind_t::devices)
        return;
    io.u32(number).list(entries, [&](entry_t& entry) {
        if (kind == kind_t::wake)
            io.u32(entry.address);
        io.bytes(entry.device);
    });
}

void wake_request_t::content(record_io_t& io) {
    io.u8(kind).u32(number);
    if (kind == kind_t::device) {
        io.bytes(device);
        mac_list(io, macs);
    }
}

void device_request_t::content(record_io_t& io) {
    io.u8(kind).u32(number);
    switch (kind) {
    case device_kind_t::set_macs:
        return mac_list(io, macs);
    case device_kind_t::set_group:
        io.list(group);
        return;
    case device_kind_t::wake:
        io.u32(id);
        return;
    case device_kind_t::set_flag:
        io.boolean(flag);
        return;
    case device_kind_t::set_mode:
        io.u8(mode);
        return;
    default:
        return;
    }
}

void device_response_t::content(record_io_t& io) {
    io.u8(kind).u32(number);
    if (kind == device_kind_t::group)
        io.list(group);
    else if (kind == device_kind_t::flag)
        io.boolean(flag);
    else if (kind == device_kind_t::mode && io.more())
        io.u8(mode);
}

void wol_wake_packet_t::fields(record_io_t& io) {
    io.u32(value);
    mac_list(io, macs);
}

} // namespace vorlix
