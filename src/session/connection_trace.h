#pragma once

#include <cstdint>

#include "base/names.h"
#include "base/text/string.h"

namespace app {

// What the connection trace tells. The first five are also the ways in which a viewer can get in.
enum class connection_trace_kind : uint8_t {
    token, // a remembered login
    password,
    user,        // at the screen, who let him in
    user_switch, // the two sides were switched
    restored,    // he has come back after a restart
    rejected = 6,
    invitation,
    invitation_rejected,
    invitation_canceled,
};

// Appends a line to connection_trace.txt, which administrators read. The caller asks
// `kl.features.trace.connection` before. It waits for the disk, and perhaps for other processes.
void write_connection_trace(bool is_system_wide, char_view_t peer, uint32_t peer_id,
                            connection_trace_kind kind, bool is_incoming);

} // namespace app
