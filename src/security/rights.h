#pragma once

#include <optional>
#include <span>

#include "protocol/peer/capabilities.h"
#include "protocol/peer/channels.h"
#include "protocol/peer/session_command.h"
#include "security/permissions.h"

namespace app {

using peer::session_command_t;

// All that is known of one thing that a remote user can be allowed to do on this computer. A new one is a row
// of the table in rights.cpp, and a number in permission_id_t.
struct right_t {
    permission_id_t permission;

    // In settings and logs: see permissions.h.
    char_view_t key, trace, legacy_key;

    // Between the two computers
    uint8_t code = 0;                         // in peer::permission_t, by which the host tells how it stands
    session_command_t command = {};           // by which the viewer switches it; none where he can't
    peer::session_channel_bit_t channel = {}; // a session without it in its mask hasn't got the right
    bool works_without_screen = false;        // else neither has one that isn't for the screen
    peer::capability_flags_t capabilities = {}; // announced only by a host that can do it
    std::optional<permission_id_t> needs = {};  // without which it grants nothing

    enum beginning_t : uint8_t { is_on, is_asked_for }; // by the viewer, and each time anew
    beginning_t beginning = is_on;
    bool shuts_user_out = false; // it ends when it is forbidden, and nobody can do it to himself

    // In windows: the line of a check box, and for the most important ones a button, too.
    const char* text = nullptr; // none: it is never offered
    struct button_t {
        uint8_t place = 0; // from the left
        const char* tooltip = nullptr;
        const char* drawing = nullptr;
    } button = {};
};

std::span<const right_t> all_rights(); // in the order in which windows list them
const right_t& right_of(permission_id_t permission);
const right_t* find_right_by_code(uint32_t code); // null for one that is none, as other computers may send it

} // namespace app
