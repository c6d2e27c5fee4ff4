#pragma once

#include "net/endpoint.h"
#include "relay/packets/request.h"

namespace vorlix {

// Who is who on the relay network, and who is there.

struct alias_request_t : request_class_t<alias_request_t, 4> {
    string_t alias;

    void content(record_io_t& io) override { io.string(alias); }
};
struct alias_response_t : response_class_t<alias_response_t, 5> {
    string_t alias; // the whole one, with its namespace

    void content(record_io_t& io) override { io.string(alias); }
};

// The relay has given this computer another alias.
struct info_notice_packet_t : packet_class_t<info_notice_packet_t, 18, 0> {
    enum : uint16_t { has_alias = 1 << 0, has_info = 1 << 1 };

    uint16_t flags = 0;
    string_t alias;
    text_record_t info; // unused

    void fields(record_io_t& io) override;
};

// Takes this computer into a namespace, with a name there and, if wanted, into an address book.
struct register_request_t : request_class_t<register_request_t, 19> {
    enum : uint32_t { has_alias = 1 << 0, add_to_namespace = 1 << 1, add_to_roster = 1 << 2 };

    string_t name_space;
    uint32_t flags = 0;
    string_t alias;
    uint64_t namespace_id = 0;
    uint64_t roster_id = 0;
    array_t<string_t> roster_tags;

    void content(record_io_t& io) override;
};
struct register_response_t : response_class_t<register_response_t, 20> {
    enum : uint16_t { has_alias = 1 << 0, has_info = 1 << 1 };

    uint16_t flags = 0;
    string_t alias;
    text_record_t info; // unused

    void content(record_io_t& io) override;
};

// What the relay knows of a computer that somebody wants to reach.
struct connect_target_t {
    enum : uint32_t {
        is_online = 1 << 0, // so it has the addresses
        is_self = 1 << 1,
        is_wakeable = 1 << 4, // asleep, but others can wake it
    };

    uint32_t flags = 0;
    uint32_t id = 0;
    string_t alias;
    blob_t fingerprint;         // of its certificate: 20 bytes when it is known
    endpoint_t addresses;       // the relay where it is, as that names itself in its greeting
    endpoint_t outside_address; // of the computer itself: IPv4, with one port

    string_t to_string() const; // for the log: "123456789 (alice) (FPR: 00aabbccddee)"
    void fields(record_io_t& io);
};

struct resolve_request_t : request_class_t<resolve_request_t, 6, 1> {
    enum class kind_t : uint8_t { id = 1, name };

    kind_t kind = kind_t::id;
    uint32_t id = 0;
    string_t name;
    uint32_t options = 0;

    void content(record_io_t& io) override;
};
struct resolve_response_t : response_class_t<resolve_response_t, 7, 1> {
    connect_target_t target;

    void content(record_io_t& io) override { io.record(target); }
};

enum class online_state_t : uint8_t { unknown, offline, online };

struct online_status_request_t : request_class_t<online_status_request_t, 29> {
    uint32_t number = 0;
    array_t<uint32_t> ids;

    void content(record_io_t& io) override { io.u32(number).list(ids); }
};
struct online_status_response_t : response_class_t<online_status_response_t, 30> {
    uint32_t number = 0;
    array_t<online_state_t> states; // one for each ID, in the order of the request

    void content(record_io_t& io) override { io.u32(number).list(states); }
};

} // namespace vorlix
