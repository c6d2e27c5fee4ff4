#pragma once

#include "protocol/registry.h"
#include "relay/packets/accounts.h"
#include "relay/packets/computers.h"
#include "relay/packets/connections.h"
#include "relay/packets/greeting.h"
#include "relay/packets/machine.h"
#include "relay/packets/notices.h"
#include "relay/packets/roster.h"
#include "relay/packets/services.h"
#include "relay/packets/telemetry.h"
#include "relay/packets/waking.h"

namespace vorlix {

// Lets a channel read all packets of the relay network, in both directions. Classes that it has already stay.
void vorlix_channel_register_packets(prot_registry_t& records);

} // namespace vorlix
