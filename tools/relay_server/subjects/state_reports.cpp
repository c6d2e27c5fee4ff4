#include "relay_server/subject.h"

namespace relay_server {
namespace {

// Computers tell about the networks around them. Here nobody asks for that.
class state_reports_t final : public subject_t {
public:
    explicit state_reports_t(relay_t& relay) : subject_t(relay) { answers(&state_reports_t::take); }

private:
    result_t take(client_t& /*client*/, const state_report_request_t& /*request*/,
                  state_report_response_t& /*answer*/) {
        return vorlix_success;
    }
};
const subject_t::entry_t<state_reports_t> entry;

} // namespace
} // namespace relay_server
