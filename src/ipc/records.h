#pragma once

#include <cstdint>

#include "base/bytes/blob.h"
#include "net/endpoint.h"
#include "protocol/packet.h"

// What the links themselves need. All other records of the two families lie with the subject that uses them,
// in the same namespaces. They never leave the computer.

// Between the service and all other processes.
namespace ipc {

using namespace base;

enum class role_t : uint32_t {
    unknown,
    service,
    backend,
    frontend,
    control, // the tray
    global_settings,
    settings,
    message_window,
};

// The first record of a process. The service answers with its greeting, or ends the link.
struct hello_t : packet_class_t<hello_t, 6, 0> {
    role_t role = role_t::unknown;
    uint32_t login_session = UINT32_MAX; // its number, as in login_session_t

    void fields(record_io_t& io) override { io.u32(role, login_session); }
};

// The first record of a session's link, which speaks `local` from then on. A process that has said hello
// opens one for each session.
struct session_request_t : packet_class_t<session_request_t, 0, 0> {
    vorlix::endpoint_t address;
    string_t name = "-"; // of the user who asks
    blob_t picture;
    uint32_t channel_mask = 0;  // see peer::session_channel_bit_t
    bool is_relay_only = false; // no direct line to the other computer
    blob_t token;               // of his account on the relay network, if he is signed in

    void fields(record_io_t& io) override;
};

// Opens the administrator's window at that page of the settings. The service's greeting has page 0: none.
struct settings_page_t : packet_class_t<settings_page_t, 42, 0> {
    uint8_t page = 0;

    void fields(record_io_t& io) override { io.u8(page); }
};

} // namespace ipc

// Between the service and the frontend or backend of one session.
namespace local {

using namespace base;

// A record for the other computer, or from it. session_channel_t packs it.
struct session_forward_t : packet_class_t<session_forward_t, 3, 0> {
    blob_t record;       // a `peer` record with its type code
    uint8_t channel = 0; // of the channel stream between the computers
    uint8_t key = 0;     // of records with the same key, only the newest needs to arrive; 0 has none

    void fields(record_io_t& io) override { io.u8(channel, key).blob(record); }
};

} // namespace local
