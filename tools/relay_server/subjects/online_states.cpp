#include "relay_server/subject.h"

namespace relay_server {
namespace {

class online_states_t final : public subject_t {
public:
    explicit online_states_t(relay_t& relay) : subject_t(relay) { answers(&online_states_t::tell); }

private:
    result_t tell(client_t& /*client*/, const online_status_request_t& request,
                  online_status_response_t& answer) {
        answer.number = request.number;
        for (const uint32_t id : request.ids)
            answer.states.push(relay_.main_connection(id) ? online_state_t::online : online_state_t::offline);
        return vorlix_success;
    }
};
const subject_t::entry_t<online_states_t> entry;

} // namespace
} // namespace relay_server
