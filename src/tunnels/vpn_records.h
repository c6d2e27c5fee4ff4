#pragma once

#include "base/net/address.h"
#include "protocol/peer/records.h"
#include "tunnels/tunnel_records.h"

// What the services of two computers tell each other about their VPN, and a service and its window.
//
//   viewer                            host
//   66 from where, 0 start      >
//                               <     1 this address and the next one?     again after each 2
//   3 yes, or 2 rather this one >
//                               <     4 agreed                             at once where he has chosen both
//   3                           >
//                               <     6 this is yours, and this is mine    both have their interface
//   65 a packet                 <>    8 it has been delivered
namespace peer {

struct vpn_control_t : tunnel_record_t<vpn_control_t, 64, 2> {
    enum kind_t : uint8_t {
        start = 0,
        propose = 1,
        counter = 2,
        accept = 3,
        agreed = 4,
        error = 5,
        addresses = 6,
        stop = 7,
        credit = 8,
    };

    kind_t kind = start;
    uint32_t first = 0, second = 0; // IPv4 addresses
    uint8_t code = 0;               // of an error: see local::vpn_news_t
    bool ends = true;               // the other side, too

    void fields(record_io_t& io) override {
        io.u8(kind);
        if (kind == propose || kind == counter)
            io.u32(first);
        else if (kind == addresses)
            io.u32(first, first, second); // twice
        else if (kind == error)
            io.u8(code).boolean(ends);
    }
};

struct vpn_data_t : tunnel_record_t<vpn_data_t, 65, 6> {
    uint32_t number = 0;
    blob_t packet; // of IPv4

    void fields(record_io_t& io) override { io.u32(number).blob(packet); }
};

struct vpn_config_t {
    bool is_automatic = true;
    uint32_t start = 0;            // where the search for free addresses begins
    uint32_t viewer = 0, host = 0; // or both as the user has chosen them
    uint32_t netmask = 0;

    void fields(record_io_t& io) {
        io.boolean(is_automatic);
        if (is_automatic)
            io.u32(start);
        else
            io.u32(viewer, host);
        io.u32(netmask);
    }
};

struct vpn_address_t : tunnel_record_t<vpn_address_t, 66, 2> {
    vpn_config_t config;

    void fields(record_io_t& io) override { io.record(config); }
};

} // namespace peer

namespace local {

// The window to its service.
struct vpn_command_t : packet_class_t<vpn_command_t, 67, 0> {
    enum kind_t : uint8_t { start_automatic = 0, start_fixed = 1, stop = 3 };

    kind_t kind = start_automatic;
    uint32_t first = 0, second = 0; // where the search begins; or this computer's address, and the other's
    uint32_t netmask = 0;

    void fields(record_io_t& io) override { io.u8(kind).u32(first, second, netmask); }
};

// And back.
struct vpn_news_t : packet_class_t<vpn_news_t, 68, 0> {
    enum kind_t : uint8_t { state_changed = 0, traffic = 1, addresses = 2 };
    enum state_t : uint8_t { offline = 0, connecting = 1, connected = 2, failed = 3 };
    enum error_t : uint8_t {
        no_free_address = 1,
        broken_device = 2,
        no_device = 3,
        not_allowed = 4,
        address_refused = 6,
    };

    kind_t kind = state_changed;
    state_t state = offline;
    uint8_t error = 0;
    bool is_error_here = true;       // else the other computer's
    uint64_t sent = 0, received = 0; // bytes, since the last such record
    uint32_t here = 0, there = 0;

    void fields(record_io_t& io) override {
        io.u8(kind);
        if (kind == state_changed)
            io.u8(state, error).boolean(is_error_here);
        else if (kind == traffic)
            io.u64(sent, received);
        else
            io.u32(there, here);
    }
};

} // namespace local
