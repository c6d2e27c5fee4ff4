#pragma once

#include <array>
#include <cstdint>

#include "actor/wait.h"
#include "base/errors/result.h"
#include "base/names.h"
#include "base/net/address.h"

namespace vorlix {

using fiber::deadline_t;

// Asks a computer on the local network for the hardware address of the relay network's node with a UUID, with
// which that node can be woken later. The calling fiber waits; what gets lost is sent again.
result_t local_node_query(ipv4_t computer, const std::array<uint8_t, 16>& uuid, mac_address_t& out,
                          deadline_t deadline = 10000);

} // namespace vorlix
