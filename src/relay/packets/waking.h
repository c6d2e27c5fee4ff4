#pragma once

#include "base/net/address.h"
#include "relay/packets/request.h"

namespace vorlix {

// Computers that sleep are woken by others in their local network: by their hardware address, or by a device
// there that the relay network knows.

struct pair_request_t : request_class_t<pair_request_t, 21> { // wakes a computer, by its ID
    uint32_t id = 0;
    uint32_t second = 0;

    void content(record_io_t& io) override { io.u32(id, second); }
};
using pair_response_t = status_response_t<22>;

struct wake_packet_t : packet_class_t<wake_packet_t, 23, 0> {
    enum class kind_t : uint8_t { wake = 1, devices };
    struct entry_t {
        uint32_t address = 0; // IPv4; only in order to wake
        device_id_t device = {};
    };

    kind_t kind = kind_t::wake;
    uint32_t number = 0;
    array_t<entry_t> entries; // the devices to wake, or all that there are

    void fields(record_io_t& io) override;
};

struct wake_request_t : request_class_t<wake_request_t, 24> {
    enum class kind_t : uint8_t { plain = 1, device };

    kind_t kind = kind_t::plain;
    uint32_t number = 0;
    device_id_t device = {}; // this and the next only with that kind
    array_t<mac_address_t> macs;

    void content(record_io_t& io) override;
};
using wake_response_t = status_response_t<25>;

// Wake-on-LAN.
enum class device_kind_t : uint8_t {
    set_macs = 1, // the hardware addresses of this computer
    group,        // the computers that may wake each other
    set_group,
    wake,
    flag,
    set_flag,
    mode,
    set_mode,
};

struct device_request_t : request_class_t<device_request_t, 50> {
    static constexpr uint32_t answer_ms = 10000; // somebody waits for it

    device_kind_t kind = device_kind_t::set_macs;
    uint32_t number = 0;
    array_t<mac_address_t> macs;
    array_t<uint32_t> group;
    uint32_t id = 0;
    bool flag = false;
    uint8_t mode = 0;

    void content(record_io_t& io) override;
};
struct device_response_t : response_class_t<device_response_t, 51> {
    device_kind_t kind = device_kind_t::set_macs; // that of the request
    uint32_t number = 0;
    array_t<uint32_t> group;
    bool flag = false;
    uint8_t mode = 1;

    void content(record_io_t& io) override;
};

struct wol_wake_packet_t : packet_class_t<wol_wake_packet_t, 52, 0> { // the receiver is to wake these
    array_t<mac_address_t> macs;

    void fields(record_io_t& io) override;
};

} // namespace vorlix
