#pragma once

#include <optional>

#include "base/system/version.h"
#include "roster/nearby_records.h"

namespace app {

// What computers of a local network tell each other: who they are, and how they are answered.
struct discovery_datagram_t {
    enum : uint32_t {
        hidden = 1 << 0,          // the sender isn't to be listed
        response_needed = 1 << 1, // whoever gets it answers with his own
    };

    uint16_t revision = 0;
    uint32_t flags = 0;
    uint32_t version[3] = {version_major, version_minor, version_patch};
    uint16_t port = 0;   // for answers
    string_t network_id; // of the relay network
    ipc::neighbour_t sender;
    string_t prefix; // of the sender's program

    // The body, whose texts and picture are cut to what a neighbour may have.
    void fields(record_io_t& io);
    string_t to_string() const; // for the log
};

// Seals datagrams with the key that all computers of a relay network share, and opens those of others.
//
//   u16 23017   u16 3   16 random bytes, with which the rest is encrypted:   SHA-256 of the body   body
class discovery_seal_t {
public:
    explicit discovery_seal_t(char_view_t key);

    static constexpr uint32_t max_message = 256 << 10; // others may send their pictures whole

    blob_t close(discovery_datagram_t datagram) const; // empty on failure
    std::optional<discovery_datagram_t> open(std::span<const uint8_t> message) const;

private:
    blob_t key_;
};

} // namespace app
