#include "config/retry_tracker.h"

#include <algorithm>
#include <iterator>

namespace base {

bool retry_tracker_t::blocked(int32_t key, time_point_t at) const {
    using std::chrono::seconds;
    constexpr seconds waits[] = {seconds(0),
                                 seconds(1),
                                 seconds(10),
                                 seconds(20),
                                 seconds(60),
                                 seconds(300),
                                 seconds(3600),
                                 seconds(86400)};
    const auto found = entries_.find(key);
    if (found == entries_.end())
        return false;
    const seconds wait = waits[std::min<size_t>(found->second.failures, std::size(waits) - 1)];
    const auto elapsed = std::chrono::floor<seconds>(at - found->second.last);
    if (elapsed >= wait)
        return false;
    log_write_l5(log_, "%i must wait %i s, and %i s are left", key, wait.count(), (wait - elapsed).count());
    return true;
}

void retry_tracker_t::failed(int32_t key, time_point_t at) {
    entry_t& entry = entries_[key];
    ++entry.failures;
    entry.last = at;
}

} // namespace base
