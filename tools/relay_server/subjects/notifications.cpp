#include "relay_server/subject.h"

namespace relay_server {
namespace {

// What computers tell each other through the relay, which says who they are.
class notifications_t final : public subject_t {
public:
    explicit notifications_t(relay_t& relay) : subject_t(relay) { answers(&notifications_t::pass_on); }

private:
    result_t pass_on(client_t& client, const client_notification_packet_t& told,
                     client_notification_response_t& /*answer*/) {
        const auto receiver = static_cast<uint32_t>(told.receiver);
        if (!relay_.computers().find(receiver))
            return vorlix_invalid_cid;
        client_t* const other = relay_.main_connection(receiver);
        if (!other)
            return vorlix_client_offline;
        client_notification_packet_t passed;
        passed.receiver = client.id;
        passed.first = told.first;
        passed.second = told.second;
        passed.data = told.data;
        relay_.send(*other, passed);
        return vorlix_success;
    }
};
const subject_t::entry_t<notifications_t> entry;

} // namespace
} // namespace relay_server
