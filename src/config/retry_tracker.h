#pragma once

#include <chrono>
#include <cstdint>
#include <vector>

#include "base/containers/hash_table.h"
#include "base/errors/log.h"

namespace base {

// Makes whoever keeps failing wait: a second after the first failure, a day from the seventh on.
//
//   if (logins_.blocked(peer_id)) return refuse();
//   const auto begin = logins_.now();
//   if (log_in()) logins_.succeeded(peer_id, begin); else logins_.failed(peer_id);
class retry_tracker_t {
public:
    using time_point_t = std::chrono::steady_clock::time_point;
    static time_point_t now() { return std::chrono::steady_clock::now(); }

    bool blocked(int32_t key, time_point_t at = now()) const;
    void failed(int32_t key, time_point_t at = now());
    // Forgives what has failed before that moment, as the begin of his connection: who knows one password
    // can't guess others as often as he likes.
    void succeeded(int32_t key, time_point_t since = now());

private:
    using entry_t = std::vector<time_point_t>; // the last failures

    log_source_t log_{"retry_tracker"};
    hash_table_t<int32_t, entry_t> entries_;
};

} // namespace base
