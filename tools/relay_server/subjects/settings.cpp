#include "relay_server/subject.h"

namespace relay_server {
namespace {

// The texts of shelf_t, such as the key by which computers discover each other, and the time.
class settings_t final : public subject_t {
public:
    explicit settings_t(relay_t& relay) : subject_t(relay) { answers(&settings_t::give); }

private:
    result_t give(client_t& /*client*/, const setting_request_t& request, setting_response_t& answer) {
        answer.key = request.key;
        if (request.tag == setting_request_t::tag_t::name)
            return relay_.shelf().read_text(request.name, answer.text);
        if (request.number != setting_request_t::time)
            return vorlix_not_found;
        answer.tag = setting_response_t::tag_t::u64;
        answer.number = relay_.shelf().time_ms();
        return vorlix_success;
    }
};
const subject_t::entry_t<settings_t> entry;

} // namespace
} // namespace relay_server
