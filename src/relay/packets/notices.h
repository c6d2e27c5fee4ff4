#pragma once

#include "relay/packets/request.h"

namespace vorlix {

// What the relay network tells unasked, and the messages that it shows to users.

struct server_notification_packet_t : packet_class_t<server_notification_packet_t, 46, 0> {
    // `value` is the kind
    uint64_t second = 0;
    array_t<uint64_t> numbers; // with kind 1 only

    void fields(record_io_t& io) override;
};

struct motd_packet_t : packet_class_t<motd_packet_t, 57, 0> { // the message of the day
    uint64_t first = 0;
    uint32_t second = 0;

    void fields(record_io_t& io) override { io.u64(first).u32(second); }
};

// From one computer to others. The sender gets an answer, the receivers don't give any.
struct client_notification_packet_t : request_class_t<client_notification_packet_t, 58> {
    uint64_t receiver = 0;
    uint32_t first = 0;
    uint32_t second = 0;
    blob_t data;

    void content(record_io_t& io) override { io.u64(receiver).u32(first, second).blob(data); }
};
using client_notification_response_t = status_response_t<59>;

struct notification_query_request_t : request_class_t<notification_query_request_t, 60> {
    uint64_t number = 0;

    void content(record_io_t& io) override { io.u64(number); }
};
struct notification_query_response_t
    : response_class_t<notification_query_response_t, 61> { // or unasked, as 0
    enum : uint64_t { has_texts = 1 };
    struct notification_t {
        uint32_t id = 0;
        string_t first, second;

        void fields(record_io_t& io) { io.u32(id).string(first, second); }
    };
    struct text_t {
        uint32_t id = 0;
        string_t text;

        void fields(record_io_t& io) { io.u32(id).string(text); }
    };

    uint64_t flags = 0;
    array_t<notification_t> notifications;
    array_t<text_t> texts;

    void content(record_io_t& io) override;
};

// The message for one place in the windows.
struct account_request_t : request_class_t<account_request_t, 47, 3> {
    enum : uint64_t { is_short = 1 << 1 };

    uint64_t flags = 0;
    string_t language;
    string_t message_id; // of the one that is here already
    uint32_t channel = 0;
    uint16_t number = 0;
    uint64_t short_number = 0; // instead of the last three when it is short

    void content(record_io_t& io) override;
};
struct account_response_t : response_class_t<account_response_t, 48, 3> {
    enum : uint64_t {
        has_first_time = 1 << 0,
        has_second_time = 1 << 1,
        has_place = 1 << 2,
        has_attributes = 1 << 3,
        has_picture_name = 1 << 4, // instead of the picture
    };
    enum class kind_t : uint8_t { text, picture, picture_with_text };

    uint64_t flags = 0;
    uint16_t revision = 0;
    kind_t kind = kind_t::text;
    string_t text;
    uint32_t text_number = 0;
    string_t picture_name;
    blob_t picture;
    string_t link;
    uint64_t first_time = 0, second_time = 0;
    std::array<uint16_t, 2> place = {};
    std::array<uint8_t, 2> place_flags = {};
    std::array<uint16_t, 2> numbers = {};
    uint32_t lifetime = 0; // in seconds; also when there is no message, or no newer one
    string_t attributes;
    uint32_t failure_number = 0;

    void content(record_io_t& io) override;
    void failure(record_io_t& io) override;
};

} // namespace vorlix
