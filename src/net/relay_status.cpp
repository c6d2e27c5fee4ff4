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

void relay_status_t::fields(record_io_t& io) {
    io.u32(state).boolean(proxy_search_pending).string(step, text).u32(waits);
    io.list(methods).list(targets).list(proxies).list(attempts);
    io.result(last_result).string(current_method, current_target).record(current_proxy);
    io.string(proxy_authentication, tls_description);

    if (io.reader()) {
        list_t<attempt_t> received;
        received.swap(attempts);
        for (const attempt_t& attempt : received)
            note_attempt(attempt.method, attempt.result);
    }
}

} // namespace vorlix
