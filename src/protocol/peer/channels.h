#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace peer {

// What a session is for, a bit each in its channel mask. The numbers travel between computers.
enum class session_channel_bit_t : uint32_t {
    tramix = 1, // the screen
    filebrowser = 2,
    clipboard = 4,
    chat = 8,
    audio = 16,
    input = 32,
    tcp_tunnel = 64,
    vpn = 128,
};

constexpr bool has_channel(uint32_t mask, session_channel_bit_t channel) {
    return mask & static_cast<uint32_t>(channel);
}

base::string_t channel_mask_to_string(uint32_t mask); // for the log: "tramix, input"

} // namespace peer
