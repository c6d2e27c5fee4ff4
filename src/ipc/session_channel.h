#pragma once

#include <cstdint>

#include "ipc/packet_sender.h"
#include "ipc/records.h"

namespace app {

// What a frontend or backend says to the other computer, and hears from it: `peer` records inside `local`
// ones, which the service passes on unread.
//
//   session_channel_t peer(link);                     over the session's ipc_channel_t
//   peer.add_handler(record_handler<peer::permission_t>(this, &session_t::on_permission));
//   peer.send(keys, keys.channel());
class session_channel_t {
public:
    explicit session_channel_t(packet_sender_t& link);
    ~session_channel_t();
    session_channel_t(const session_channel_t&) = delete;
    session_channel_t& operator=(const session_channel_t&) = delete;

    // On any thread. The channel and the key are those of the channel stream between the computers.
    void send(const packet_t& record, uint8_t channel, uint8_t key = 0);
    uint32_t pending_output() const { return link_.pending_output(); }
    void add_handler(record_handler_t handler) { receiver_.add_handler(std::move(handler)); }
    void remove_handler(uint8_t type) { receiver_.remove_handler(type); }

private:
    void on_forward(const ref_ptr<local::session_forward_t>& forward);

    packet_sender_t& link_;
    record_receiver_t receiver_;
};

} // namespace app
