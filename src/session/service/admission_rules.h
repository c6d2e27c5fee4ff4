#pragma once

#include <cstdint>
#include <optional>

#include "base/processes/login_session.h"
#include "config/store.h"
#include "feature/service_process.h"
#include "link/connection.h"
#include "protocol/peer/records.h"

// By which rules a stranger may ask to see this computer, before he has proven anything.
namespace app {

// The highest version that both sides speak; 0 for none.
uint32_t common_version(const peer::request_t& request);

// Success, or why he is refused at once.
struct request_facts_t {
    const vorlix::remote_t& caller;
    uint32_t running = 0; // sessions that others have here
    bool is_locked_out = false;
};
result_t judge_request(config_store_t& settings, const peer::request_t& request,
                       const request_facts_t& facts);
bool accepts_sessions(const config_store_t& settings);
bool has_room_for_session(const config_store_t& settings, uint32_t running);

// Whether the user at the screen is asked.
enum class interactive_access_t {
    allowed,
    needs_window, // he would be, if the program's window were open
    needs_user,   // nobody has logged in
    refused,
};
interactive_access_t interactive_access(const config_store_t& settings, const ipc_service_t& processes,
                                        const std::optional<login_session_t>& screen);

// Whether the viewer is also asked for a code. The ways are bits of `kl.security.two_factor_auth_flags`.
enum two_factor_way_t : uint32_t { password_way = 0, remembered_way = 1, restart_way = 2 };
bool two_factor_required(const config_store_t& settings, two_factor_way_t way);

} // namespace app
