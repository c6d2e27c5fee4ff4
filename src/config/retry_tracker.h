#pragma once

#include <chrono>
#include <cstdint>

#include "base/containers/hash_table.h"
#include "base/errors/log.h"

namespace base {

// Makes whoever keeps failing wait: a second after the first failure, a day from the seventh on.
//
//   if (logins_.blocked(peer_id)) return refuse();
//   if (log_in()) logins_.succeeded(peer_id); else logins_.failed(peer_id);
class retry_tracker_t {
public:
    using time_point_t = std::chrono::steady_clock::time_point;
    static time_point_t now() { return std::chrono::steady_clock::now(); }

    bool blocked(int32_t key, time_point_t at = now()) const;
    void failed(int32_t key, time_point_t at = now());
    void succeeded(int32_t key) { entries_.erase(key); }

private:
    struct entry_t {
        uint32_t failures = 0;
        time_point_t last;
    };

    log_source_t log_{"retry_tracker"};
    hash_table_t<int32_t, entry_t> entries_;
};

} // namespace base
