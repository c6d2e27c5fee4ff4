#pragma once

#include <cstdint>

#include "base/bytes/record_io.h"
#include "base/containers/array.h"
#include "base/errors/result.h"
#include "base/names.h"
#include "base/text/string.h"

namespace vorlix {

enum class relay_state_t : uint32_t { idle, connecting, waiting, failed, connected };

// What somebody here can clear away: a wrong clock, a certificate, a proxy's login. It says more than all
// other failures on the way to a relay.
bool is_obstacle(result_t result);

// How far this computer has come with its connection to the relay network, as the user sees it.
struct relay_status_t {
    struct attempt_t {
        string_t method;
        result_t result;

        void fields(record_io_t& io) { io.string(method).result(result); }
        friend bool operator==(const attempt_t&, const attempt_t&) = default;
    };

    relay_state_t state = relay_state_t::idle;
    uint32_t waits = 0;          // pauses between passes so far
    array_t<attempt_t> attempts; // the last result of each method, in the order of their first trial
    result_t last_result;
    string_t current_method;

    bool note_attempt(const string_t& method, result_t result); // whether that is news
    // Why there is no line: what is_obstacle(), what a relay has against this computer, or
    // result_relay_offline.
    result_t reason() const;

    void fields(record_io_t& io) {
        io.u32(state, waits).list(attempts).result(last_result).string(current_method);
    }
    friend bool operator==(const relay_status_t&, const relay_status_t&) = default;
};

} // namespace vorlix
