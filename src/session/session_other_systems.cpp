// What hosts with another system offer their viewers, and say so: no Linux one does.

#include "protocol/peer/file_path.h"
#include "session/session.h"

namespace app {

using kind_t = local::command_t::kind_t;
using peer::capability_t;

bool session_t::can_elevate() const {
    return is_live() && peer_capabilities().has(capability_t::request_elevation);
}
bool session_t::can_elevate_with_password() const {
    return can_elevate() && peer_capabilities().has(capability_t::request_elevation_pw);
}

void session_t::elevation_request() {
    log_write_l6(log_, "asks the host's user for more rights");
    tell_service(local::command_t(kind_t::elevate));
}
void session_t::elevation_answer(const string_t& user, const string_t& password) {
    if (!can_elevate_with_password()) // nobody else gets them
        return;
    log_write_l6(log_, "gives the host credentials for more rights");
    tell_service(local::command_t(kind_t::elevate_as, user, password));
}

void session_t::choose_terminal(const string_t& account) {
    peer::file_path_record_t parts; // "DOMAIN\user"
    path_split(account, parts);
    set_state(connection_state_t::connecting);
    tell_service(local::command_t(kind_t::choose_terminal, parts.name, parts.directory));
}

bool session_t::has_ctrl_alt_del() const {
    return is_live() && peer_capabilities().has(capability_t::send_sas);
}
bool session_t::can_ctrl_alt_del() const {
    const peer::feature_state_t state = permission_state(permission_id_t::sas);
    return has_ctrl_alt_del() && state.is_allowed() && state.is_supported() &&
           permission_state(permission_id_t::input).is_allowed();
}
void session_t::send_ctrl_alt_del() {
    if (can_ctrl_alt_del())
        input_.press_ctrl_alt_del();
}

bool session_t::has_android_keys() const {
    return is_live() && peer_program().platform == peer::platform_android;
}
void session_t::send_special_key(uint16_t key, bool is_down) {
    input_.press_extra_key(key, is_down);
}

} // namespace app
