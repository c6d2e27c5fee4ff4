#pragma once

#include <array>

#include "net/relay_address.h"
#include "relay/packets/request.h"

namespace vorlix {

// How a connection begins:
//
//   who was called            who calls
//   version_offer_packet_t →
//                           ← hello_packet_t
//   server_hello_packet_t  →                       a relay only, or at once login_result_packet_t

struct program_version_t {
    uint16_t major = 0, minor = 0, patch = 0;

    void fields(record_io_t& io) { io.u16(major, minor, patch); }
    friend bool operator==(const program_version_t&, const program_version_t&) = default;
};

struct version_offer_packet_t : packet_class_t<version_offer_packet_t, 0> {
    uint16_t min_version = 0;
    uint16_t max_version = 0;
    array_t<uint16_t> excluded; // in this range, but refused

    bool allows(uint16_t version) const {
        return version >= min_version && version <= max_version && !excluded.contains(version);
    }
    void fields(record_io_t& io) override { io.u16(min_version, max_version).list_sized(excluded, 16); }
};

struct hello_packet_t : packet_class_t<hello_packet_t, 1, 0> {
    enum : uint16_t {
        is_main = 1 << 0, // of a computer's connections to relays, the one by which others find it
        is_peer = 1 << 1, // of two computers that know each other by their certificates
        is_proxied = 1 << 2,
        has_short_timeouts = 1 << 7,
        has_name = 1 << 5,
        has_platform = 1 << 6,
        has_second_text = 1 << 8,
        has_extra_texts = 1 << 9,
    };

    uint16_t version = 0; // of the protocol, out of the offer
    program_version_t program;
    uint16_t flags = 0;
    string_t name;
    uint16_t platform = 0;
    string_t os_text;
    string_t second_text;
    std::array<string_t, 6> extra_texts;

    void fields(record_io_t& io) override;
};

struct server_hello_packet_t : packet_class_t<server_hello_packet_t, 2, 0> {
    enum : uint16_t {
        has_id = 1 << 0,
        has_versions = 1 << 1,
        has_info = 1 << 2,
        has_number = 1 << 3,
        has_relay = 1 << 4,
        has_addresses = 1 << 5,
        has_wake_devices = 1 << 6,
        has_network_id = 1 << 7,
    };
    struct platform_version_t {
        uint32_t platform = 0;
        program_version_t version;

        void fields(record_io_t& io) { io.u32(platform).record(version); }
    };

    uint16_t flags = 0;
    uint32_t id = 0; // of this computer
    string_t alias;
    program_version_t relay_version;
    array_t<platform_version_t> program_versions; // the newest of this program
    text_record_t info;                           // unused, as is the number
    uint16_t number = 0;
    string_t relay;                     // its address, by which other computers find this one
    array_t<address_entry_t> addresses; // this computer's, as the relay sees it
    array_t<device_id_t> wake_devices;
    string_t network_id; // "!empty_network_id!" when the relay has sent an empty one

    void fields(record_io_t& io) override;
};

// The relay ends the connection, at whatever moment, and tells where to go instead.
struct login_result_packet_t : packet_class_t<login_result_packet_t, 3, 1, response_packet_t> {
    enum : uint32_t { is_final = 1 }; // don't come back

    uint32_t flags = 0;
    relay_address_list_t relays;

    void fields(record_io_t& io) override { io.vorlix_status(result).u32(flags).record(relays); }
};

} // namespace vorlix
