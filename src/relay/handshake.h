#pragma once

#include <cstdint>

#include "net/packet_channel.h"
#include "relay/packets/greeting.h"

namespace vorlix {

// The first two packets of every connection, by which both ends agree on a version of the protocol. The
// channel knows the classes of the packets already, and doesn't give out what it receives yet.

struct version_range_t {
    uint16_t min = 0, max = 0;
};

// Of the one who was called. The flags are the other end's.
result_t handshake_accept(packet_channel_t& channel, version_range_t range, uint16_t& version,
                          uint16_t& flags, deadline_t deadline);

// Of the one who calls.
result_t handshake_connect(packet_channel_t& channel, version_range_t range, uint16_t& version,
                           uint16_t flags, const string_t& first_text, const string_t& second_text,
                           deadline_t deadline);

} // namespace vorlix
