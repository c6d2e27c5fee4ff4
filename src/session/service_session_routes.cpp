#include <algorithm>

#include "session/service_session.h"

namespace app {

// Each record that this end understands, with the only time at which it means something. At any other it is
// ignored.
const std::vector<service_session_t::route_t>& service_session_t::routes() {
    using self_t = service_session_t;
    constexpr source_t peer = source_t::peer, local = source_t::local;
    static const std::vector<route_t> table = {
        // From the other computer
        route(peer, host, connecting, &self_t::on_request),
        route(peer, viewer, connecting, &self_t::on_welcome),
        route(peer, both_sides, before_end, &self_t::on_peer_end),
        route(peer, viewer, waiting, &self_t::on_login_question),
        route(peer, viewer, waiting, &self_t::on_code_question),
        route(peer, viewer, waiting, &self_t::on_remember_login),
        route(peer, viewer, waiting, &self_t::on_accounts),
        route(peer, viewer, waiting, &self_t::on_version),
        route(peer, host, waiting, &self_t::on_proof),
        route(peer, host, waiting, &self_t::on_code),
        route(peer, viewer, running, &self_t::on_permission),
        route(peer, both_sides, running, &self_t::on_notice),
        route(peer, viewer, running, &self_t::on_restart_news),
        route(peer, host, running, &self_t::on_restart_request),
        route(peer, viewer, running, &self_t::become_host),

        // From the frontend
        route(local, viewer, waiting, &self_t::on_login_answer),
        route(local, viewer, waiting, &self_t::on_code_answer),
        route(local, viewer, waiting, &self_t::on_terminal_choice),
        route(local, viewer, running, &self_t::on_restart),

        // From the backend
        route(local, host, waiting | running, &self_t::on_permissions),
        route(local, host, waiting | running, &self_t::on_backend_ready),

        // From either
        route(local, both_sides, running, &self_t::on_forward),
        route(local, both_sides, running, &self_t::on_command),
        route(local, both_sides, before_end, &self_t::on_local_end),
    };
    return table;
}

void service_session_t::add_classes(source_t from, prot_registry_t& records) {
    for (const route_t& route : routes()) {
        if (route.from == from)
            route.add_class(records);
    }
}

void service_session_t::on_record(source_t from, const packet_t& record) {
    for (const route_t& route : routes()) {
        if (route.from == from && route.type == record.type() && (route.sides & side_) &&
            (route.states & state_))
            return route.call(*this, record);
    }
    log_write_l7(log_, "ignores a record of type %u", record.type());
}

// All others are between frontend and backend. Both these and the services want the permissions.
bool service_session_t::is_for_services(std::span<const uint8_t> record) {
    return record.front() != peer::permission_t::packet_info.type &&
           std::ranges::any_of(routes(), [&](const route_t& route) {
               return route.from == source_t::peer && route.type == record.front();
           });
}

} // namespace app
