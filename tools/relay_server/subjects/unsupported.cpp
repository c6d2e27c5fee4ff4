#include "relay_server/subject.h"

namespace relay_server {
namespace {

// Requests that are beyond this relay, and get an answer that says so. A subject that learns one takes its
// row out.
class unsupported_t final : public subject_t {
public:
    explicit unsupported_t(relay_t& relay) : subject_t(relay) {
        refuse<wake_request_t, wake_response_t>();
        refuse<record_list_request_t, record_list_response_t>();
        refuse<u64_request_t, u64_response_t>();
        refuse<notification_query_request_t, notification_query_response_t>();
    }

private:
    template <class Request, class Answer>
    void refuse() {
        answers(&unsupported_t::refusal<Request, Answer>);
    }
    template <class Request, class Answer>
    result_t refusal(client_t& /*client*/, const Request& /*request*/, Answer& /*answer*/) {
        return vorlix_not_supported;
    }
};
const subject_t::entry_t<unsupported_t> entry;

} // namespace
} // namespace relay_server
