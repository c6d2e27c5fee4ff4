#pragma once

#include "relay/packets/request.h"

namespace vorlix {

// Sessions between two computers. Each end has a number for the session, which is the tag of the frames with
// its data. Between two computers everything goes by the receiver's numbers. A relay stands between them:
//
//   caller                            relay                           called
//   punch_request_t {own number}  →
//                                     punch_offer_t {the caller's}  →
//                                  ←  punch_offer_response_t {own number}
//   punch_response_t {the other's} ←
//   frame {own number}            →   frame {the called one's}      →
//   word_packet_t {own number}    →   word_status_packet_t {the called one's}   it is over
//
// and directly, a punch_response_t answers the punch_request_t, and word_packet_t ends the session.

struct punch_request_t : request_class_t<punch_request_t, 8> {
    enum : uint8_t {
        wants_addresses = 1 << 0, // and tells its own
        has_heartbeat = 1 << 5,   // word_pair_packet_t will come for as long as the session lasts
    };

    uint8_t flags = 0;
    uint32_t peer_id = 0; // the other computer's
    uint16_t tag = 0;
    array_t<address_entry_t> addresses;

    void content(record_io_t& io) override { io.u8(flags).u32(peer_id).u16(tag).list(addresses); }
};

struct punch_response_t : response_class_t<punch_response_t, 9> {
    // Only a relay may set these. From another computer they mean nothing.
    enum : uint32_t { is_scam = 1 << 1, has_first_time = 1 << 3, has_second_time = 1 << 4 };

    uint16_t tag = 0;
    array_t<address_entry_t> addresses;
    uint32_t flags = 0;
    uint64_t first_time = 0;
    uint64_t second_time = 0;

    void content(record_io_t& io) override;
};

struct punch_offer_t : request_class_t<punch_offer_t, 10> {
    enum : uint8_t { // as in the request, and in the response
        wants_addresses = punch_request_t::wants_addresses,
        is_scam = punch_response_t::is_scam,
        has_first_time = punch_response_t::has_first_time,
        has_second_time = punch_response_t::has_second_time,
    };

    uint8_t flags = 0;
    uint32_t peer_id = 0;
    uint16_t tag = 0;
    array_t<address_entry_t> addresses;
    uint64_t first_time = 0;
    uint64_t second_time = 0;

    void content(record_io_t& io) override;
};

struct punch_offer_response_t : response_class_t<punch_offer_response_t, 11> {
    uint16_t tag = 0;
    array_t<address_entry_t> addresses;

    void content(record_io_t& io) override { io.u16(tag).list(addresses); }
};

// Which of several lines between two computers they use from now on.
struct bare_packet_t : packet_class_t<bare_packet_t, 12, 0> {
    void fields(record_io_t&) override {}
};

struct word_packet_t : packet_class_t<word_packet_t, 13, 0> {
    uint16_t tag = 0;

    void fields(record_io_t& io) override { io.u16(tag); }
};

struct word_status_packet_t : packet_class_t<word_status_packet_t, 14, 0, response_packet_t> {
    uint16_t tag = 0;

    void fields(record_io_t& io) override {
        io.u16(tag);
        if (io.more()) // older relays give no reason
            io.vorlix_status(result);
    }
};

// Tells the relay what has become of a session.
struct connection_flags_packet_t : packet_class_t<connection_flags_packet_t, 15, 0> {
    enum : uint16_t { is_direct = 1 << 0, is_refused = 1 << 2 };

    uint16_t protocol_version = 0; // of the connection to the relay; decides what is sent
    uint16_t tag = 0;
    uint16_t flags = 0;  // up to version 2 only bit 0
    uint16_t reason = 0; // of a refusal

    void fields(record_io_t& io) override;
};

// Whoever gets a question sends it back as an answer.
struct echo_packet_t : packet_class_t<echo_packet_t, 17, 0> {
    enum : uint16_t { is_question = 1 << 0, is_answer = 1 << 1, is_unanswered = 1 << 2 };

    uint16_t flags = 0;
    blob_t data;

    void fields(record_io_t& io) override { io.u32(value).u16(flags).blob(data); }
};

// Keeps a session alive at the relay.
struct word_pair_packet_t : packet_class_t<word_pair_packet_t, 41, 0> {
    uint16_t tag = 0;
    uint16_t second = 0;

    void fields(record_io_t& io) override { io.u16(tag, second); }
};

} // namespace vorlix
