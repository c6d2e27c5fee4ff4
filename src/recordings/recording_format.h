#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/bytes/record_io.h"
#include "base/names.h"

namespace app {

// The file of a recorded session:
//
//   magic | u32 length | header | record | record | ...
//
// All numbers are big-endian. The header is written once with nothing counted, and again when the recording
// ends: after a crash it still says 0, and the records tell how long the film is.
constexpr uint8_t recording_magic[8] = {'k', 'e', 'l', 'v', 'a', 'n', 'e', 0};

struct recording_header_t {
    enum flags_t : uint64_t { full_chroma = 1 }; // some pictures are at 4:4:4

    uint16_t version = 1; // 2 with flags
    uint64_t duration_ms = 0;
    uint64_t bytes = 0; // of the whole file
    uint32_t host_records = 0, viewer_records = 0;
    uint32_t digest = 0;   // XXH32 of the header as it was first written
    uint64_t start_us = 0; // since 1970
    string_t remote_name;  // an alias, or nothing
    uint32_t remote_id = 0;
    string_t local_name; // of the user
    uint32_t local_id = 0;
    uint64_t flags = 0;

    void fields(record_io_t& io);
};

// What stands before each `peer` record:
//
//   u16 length | u8 direction | varint time | varint bytes of the record
//
// Readers skip what the viewer has sent, unless they know what to do with it.
struct recorded_t {
    bool is_from_viewer = false;
    uint64_t time_ms = 0; // since the first picture
    uint32_t size = 0;    // of the record behind it

    static constexpr uint32_t longest = 1024; // and its length, which newer writers may use up
    static constexpr uint32_t longest_written = 2 + 16;

    uint32_t write(uint8_t* to) const; // returns the bytes
    // Nothing where it isn't whole, or malformed. `used` is where the record begins.
    static std::optional<recorded_t> read(std::span<const uint8_t> bytes, uint32_t& used);
};

} // namespace app
