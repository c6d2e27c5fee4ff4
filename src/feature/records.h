#pragma once

#include <cstdint>

#include "protocol/packet.h"

namespace app {

// The viewer sees, the host is seen.
enum class session_side_t : uint8_t { viewer, host };

} // namespace app

// What a service tells its processes of the other computer.
namespace local {

using namespace base;

// A user and his computer, as the windows show him.
struct person_t {
    bool is_verified = false; // the relay vouches for ID and address; else they are his own claim
    uint32_t id = 0;
    string_t address = "-"; // his alias, else his ID
    string_t name = "-";
    blob_t picture; // an encoded image, or nothing

    void fields(record_io_t& io) { io.boolean(is_verified).u32(id).string(address, name).blob(picture); }
};

// To both processes of a session, once they may know, and again when the line has changed.
struct route_t : packet_class_t<route_t, 16, 0> {
    bool is_direct = false; // else through the relay
    bool is_near = false;   // within one local network
    string_t cipher;
    string_t fingerprint; // of the other computer, in hexadecimal digits

    void fields(record_io_t& io) override { io.boolean(is_direct, is_near).string(cipher, fingerprint); }
};

// To the backend: how much the line carries, whenever that has changed, for the quality of picture and sound.
struct line_rate_t : packet_class_t<line_rate_t, 17, 0> {
    uint32_t kilobytes_per_second = 0; // as last measured; 0 when it never was

    void fields(record_io_t& io) override { io.u32(kilobytes_per_second); }
};

// The name under which is stored what only sessions keep for one computer: the ID that the relay vouches for,
// else the beginning of its fingerprint. Empty while neither is known.
string_t storage_name(const person_t& person, const string_t& fingerprint);

} // namespace local
