#pragma once

#include "relay/packets/request.h"

namespace vorlix {

// Which events of its users' windows the relay network would like to hear of, and to what they have agreed.

struct telemetry_consent_t {
    uint32_t client_id = 0; // of the computer at that moment
    uint16_t sender_id = 0; // the process
    uint64_t time_us = 0;   // since 1970
    uint32_t consent = 0;   // a bit for each purpose; 0 is none

    void fields(record_io_t& io) { io.u32(client_id).u16(sender_id).u64(time_us).u32(consent); }
    friend bool operator==(const telemetry_consent_t&, const telemetry_consent_t&) = default;
};

struct telemetry_rule_t {
    enum kind_t : uint8_t { for_subcategory, for_category };

    uint8_t kind = for_subcategory;
    uint8_t category = 0;
    uint8_t subcategory = 0;
    uint8_t level = 0;     // 0 forbids; 255 says nothing
    uint32_t consents = 0; // that such an event needs

    void fields(record_io_t& io) { io.u8(kind, category, subcategory, level).u32(consents); }
};

struct telemetry_report_t : request_class_t<telemetry_report_t, 64> {
    enum : uint8_t { consents_given = 5 };

    uint8_t kind = consents_given;
    array_t<telemetry_consent_t> consents;

    void content(record_io_t& io) override {
        io.u8(kind);
        if (kind == consents_given)
            io.list_sized(consents, 16);
    }
};

struct telemetry_order_t : response_class_t<telemetry_order_t, 65> { // mostly unasked, as 0
    enum : uint8_t { rules_changed = 3, discard = 4, consents_noted = 6 };

    uint8_t kind = 0;
    uint8_t unused_flag = 0;
    uint32_t unused = 0;
    array_t<telemetry_rule_t> rules;
    array_t<telemetry_consent_t> consents;

    void content(record_io_t& io) override {
        io.u8(kind);
        if (kind == rules_changed)
            io.u8(unused_flag).u32(unused).list_sized(rules, 16);
        else if (kind == discard)
            io.u32(unused);
        else if (kind == consents_noted)
            io.u32(unused).list_sized(consents, 16);
    }
};

} // namespace vorlix
