#pragma once

#include "protocol/packet.h"
#include "services/invitation.h"

// What windows and services say to each other about invitations.

namespace app {

using namespace base;

enum class invitation_event_t : uint8_t {
    none,
    send = 1,
    accept = 2,
    reject = 3,
    cancel = 4,
};

// From one service to the other, inside a client_notification_packet_t. The relay says from whom it comes.
struct invitation_packet_t : packet_class_t<invitation_packet_t, 0, 0> {
    uint64_t reserved = 0;
    blob_t data; // the token
    invitation_event_t event = invitation_event_t::none;
    uint64_t number = 0; // its end
    uint8_t flag = 0;
    string_t text; // who invites

    void fields(record_io_t& io) override {
        io.u64(reserved).blob(data).u8(event).u64(number).u8(flag).string(text);
    }
};

} // namespace app

namespace ipc {

using namespace base;

// From a window. Without an event it only wants to know what there is.
struct invitation_request_t : packet_class_t<invitation_request_t, 94, 0> {
    app::invitation_event_t event = app::invitation_event_t::none;
    app::invitation_t invitation;
    blob_t profile; // with `send`: what the invited may do, in the form of profile_to_text()
    string_t owner; // and who invites

    void fields(record_io_t& io) override { io.u8(event).record(invitation).blob(profile).string(owner); }
};
// All of this user's invitations, at once and after each change.
struct invitations_t : packet_class_t<invitations_t, 95, 0> {
    array_t<app::invitation_t> created, received;

    void fields(record_io_t& io) override { io.list(created).list(received); }
};

} // namespace ipc
