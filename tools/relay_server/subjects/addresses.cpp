#include "relay_server/subject.h"

namespace relay_server {
namespace {

// What a computer is called, and where it is.
class addresses_t final : public subject_t {
public:
    explicit addresses_t(relay_t& relay) : subject_t(relay) {
        answers(&addresses_t::set_alias);
        answers(&addresses_t::resolve);
    }

private:
    result_t set_alias(client_t& client, const alias_request_t& request, alias_response_t& answer) {
        return relay_.computers().set_alias(client.id, request.alias, answer.alias);
    }

    result_t resolve(client_t& client, const resolve_request_t& request, resolve_response_t& answer) {
        const computers_t& computers = relay_.computers();
        const bool has_id = request.kind == resolve_request_t::kind_t::id;
        const computer_t* const computer = has_id ? computers.find(request.id) : computers.find(request.name);
        if (!computer)
            return has_id ? vorlix_invalid_cid : vorlix_invalid_alias;
        connect_target_t& target = answer.target;
        target.id = computer->id;
        target.alias = computer->alias;
        target.fingerprint = computer->fingerprint;
        if (const client_t* const peer = relay_.main_connection(computer->id)) {
            target.flags = connect_target_t::is_online;
            target.addresses = peer->place.address;
            target.outside_address = endpoint_t(peer->line.address(), peer->line.port());
        } else if (!relay_.wakers(*computer).is_empty()) {
            target.flags = connect_target_t::is_wakeable;
        }
        if (computer->id == client.id)
            target.flags |= connect_target_t::is_self;
        return vorlix_success;
    }
};
const subject_t::entry_t<addresses_t> entry;

} // namespace
} // namespace relay_server
