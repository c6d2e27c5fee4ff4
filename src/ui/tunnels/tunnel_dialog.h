#pragma once

#include "tunnels/viewer_tunnels.h"
#include "ui/toolkit/dialog.h"

namespace app {

// The tunnels to one computer, for a session and for a contact. What is saved there runs at once in a session
// that has the right. The rows of the ports that can't be opened are marked.
//
// To resolve conflicts, it is shown by itself, and can only be saved without any.
enum class tunnel_dialog_mode_t : uint8_t { set_up, resolve };
std::unique_ptr<dialog_t> tunnel_dialog(config_store_t& settings, const tunnel_peer_t& peer,
                                        tunnel_dialog_mode_t mode = tunnel_dialog_mode_t::set_up,
                                        const taken_ports_t& taken_ports = {});

} // namespace app
