#include "net/relay_status.h"

#include <algorithm>

namespace vorlix {

void relay_status_t::note_attempt(const string_t& method, result_t result) {
    const auto known = std::find_if(
        attempts.begin(), attempts.end(), [&](const attempt_t& attempt) { return attempt.method == method; });
    if (known == attempts.end())
        attempts.append({method, result});
    else
        known->result = result;
}

result_t relay_status_t::proxy_login_state() const {
    if (waits > 0 || state == relay_state_t::waiting) {
        for (const attempt_t& attempt : attempts) {
            if (attempt.result == result_proxy_login_failed || attempt.result == result_proxy_login_required)
                return attempt.result;
        }
    }
    return vorlix_success;
}

} // namespace vorlix
