#pragma once

#include "ipc/lasting_sender.h"
#include "services/messages.h"
#include "session/service/service_records.h"
#include "session/viewer/session.h"

namespace app {

// What a call can be for: its mask of peer::session_channel_bit_t.
constexpr uint32_t screen_call = 125; // all but files and VPN
constexpr uint32_t files_call = 10;   // and chat
constexpr uint32_t vpn_call = 200;    // tunnels and chat

// What windows want of the application that shows them. All calls are for the thread of the windows.
class application_t {
public:
    // What a session needs of its process. The settings of all windows are here, too.
    virtual session_t::surroundings_t surroundings() = 0;

    // The service of this moment, for what windows ask beside their sessions. It outlives each of them.
    virtual lasting_sender_t& service() = 0;

    // Another main window, in a process of its own. It calls the address at once, unless that is empty.
    virtual void open_window(const string_t& address, uint32_t channels = screen_call) = 0;

    virtual void open_settings(uint32_t /*page*/) { open_window({}); } // in one; see settings_number

    // How far this computer is with its relay network, and the port at which others reach it directly. Null:
    // the service hasn't told it yet.
    virtual ref_ptr<ipc::network_state_t> network() const = 0;
    virtual bool has_root_service() const { return false; }   // one for all users
    virtual bool is_service_missing() const { return false; } // it doesn't start: nobody can be called

    virtual msg_channel_store* messages() { return nullptr; } // of the relay, in a process that shows them

    virtual void end() = 0; // the process, and with it all of its windows

protected:
    ~application_t() = default;
};

} // namespace app
