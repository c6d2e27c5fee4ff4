#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>

#include "base/bytes/blob.h"
#include "base/containers/array.h"
#include "base/names.h"
#include "base/net/address.h"
#include "base/text/string.h"

namespace vorlix {

// What the relay network hears of the local network: digests, by which it sees that computers are on the same
// one without learning its addresses.
struct network_record_t {
    blob_t digest;
    blob_t item = {}; // of an interface's record: the digest of its gateway's
    string_t text = {};
    std::array<uint8_t, 3> gateway_maker = {}; // the first bytes of the gateway's hardware address
};

// Appends a record for each interface of this computer whose subnet holds the gateway. There is none without
// a name server.
void network_identity_collect(array_t<network_record_t>& out, const blob_t& item, ipv4_t gateway,
                              const mac_address_t& gateway_hardware);

// Tells lists of records apart. With the time it is another text each week, from a minute on that differs
// between networks.
string_t network_identity_text(const array_t<network_record_t>& records,
                               std::optional<std::chrono::system_clock::time_point> now = {});

} // namespace vorlix
