#pragma once

#include <array>

#include "net/network_identity.h"
#include "relay/packets/request.h"

namespace vorlix {

// What a computer tells the relay network about itself.

struct machine_info_t {
    static constexpr uint32_t max_monitors = 8; // that are sent

    struct monitor_t {
        uint8_t is_primary = 0;
        uint16_t width = 0, height = 0;

        void fields(record_io_t& io) { io.u8(is_primary).u16(width, height); }
        friend bool operator==(const monitor_t&, const monitor_t&) = default;
    };

    uint32_t flags = 0; // whoever fills the record sets bits 0 and 1
    string_t host_name; // without its domain
    string_t user_name;
    string_t operating_system;
    uint8_t address_width = 0; // 32 or 64
    string_t cpu_model;
    uint8_t processors = 0;
    uint32_t memory = 0; // in MiB
    string_t graphics_adapter;
    uint8_t display_depth = 0;
    array_t<monitor_t> monitors;
    std::array<string_t, 6> texts;
    uint16_t platform = 2;

    void fields(record_io_t& io);
    friend bool operator==(const machine_info_t&, const machine_info_t&) = default;
};

struct client_info_packet_t : request_class_t<client_info_packet_t, 16, 4> { // but it gets no answer
    machine_info_t machine;

    void content(record_io_t& io) override { io.record(machine); }
};

struct state_report_request_t : request_class_t<state_report_request_t, 53> {
    uint32_t kind = 0;
    array_t<network_record_t> networks; // with kind 0 only

    void content(record_io_t& io) override;
};
using state_report_response_t = status_response_t<54>;

struct client_event_packet_t : request_class_t<client_event_packet_t, 49> { // but it gets no answer
    uint32_t kind = 0;
    string_t text;

    void content(record_io_t& io) override { io.u32(kind).string(text); }
};

} // namespace vorlix
