#pragma once

#include "link/race.h"
#include "relay/packet_client.h"
#include "relay/packets/connections.h"

namespace vorlix {

class lines_t;

// The other end of a session has ended it. Sent by the line by which that came.
FIBER_NOTICE(vconn_close_msg_t, (result_t, result));

// A line between two computers, for all their sessions. It ends with its connection and isn't made again.
class direct_route_t final : public packet_client_t {
public:
    // How its stream comes about, on the line's own fiber: dialled, handed over, or as the winner of a race.
    using open_t = callable_t<result_t(ref_ptr<packet_stream_t>&)>;

    direct_route_t(lines_t& lines, open_t open);
    ~direct_route_t() override { stop(); }

    // A session gets the other end's number, by which everything goes.
    result_t call(uint16_t own_number, uint16_t& tag);
    void answer(uint32_t request, result_t result, uint16_t own_number = 0);

private:
    void run() override;
    bool on_message(const fiber::msg_t& message) override;

    lines_t& lines_;
    const open_t open_;
};

} // namespace vorlix
