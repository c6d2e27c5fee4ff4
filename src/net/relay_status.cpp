#include "net/relay_status.h"

#include <algorithm>
#include <utility>

namespace vorlix {

bool is_obstacle(result_t result) {
    return result == result_wrong_clock || result == result_untrusted ||
           result == result_proxy_login_required || result == result_proxy_login_failed;
}

bool relay_status_t::note_attempt(const string_t& method, result_t result) {
    const auto known = std::find_if(
        attempts.begin(), attempts.end(), [&](const attempt_t& attempt) { return attempt.method == method; });
    if (known != attempts.end())
        return std::exchange(known->result, result) != result;
    attempts.push({method, result});
    return true;
}

result_t relay_status_t::reason() const {
    return state == relay_state_t::failed || is_obstacle(last_result) ? last_result : result_relay_offline;
}

} // namespace vorlix
