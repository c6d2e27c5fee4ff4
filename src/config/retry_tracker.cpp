#include "config/retry_tracker.h"

#include <iterator>

namespace base {

namespace {

constexpr std::chrono::seconds waits[] = {std::chrono::seconds(0),
                                          std::chrono::seconds(1),
                                          std::chrono::seconds(10),
                                          std::chrono::seconds(20),
                                          std::chrono::seconds(60),
                                          std::chrono::seconds(300),
                                          std::chrono::seconds(3600),
                                          std::chrono::seconds(86400)};

// Who waits for so long has fewer attempts than one who goes on each day.
constexpr std::chrono::hours forgotten_after{30 * 24};

} // namespace

bool retry_tracker_t::blocked(int32_t key, time_point_t at) const {
    const auto found = entries_.find(key);
    if (found == entries_.end())
        return false;
    const entry_t& failures = found->second;
    const std::chrono::seconds wait = waits[failures.size()];
    const auto elapsed = std::chrono::floor<std::chrono::seconds>(at - failures.back());
    if (elapsed >= wait)
        return false;
    log_write_l5(log_, "%i must wait %i s, and %i s are left", key, wait.count(), (wait - elapsed).count());
    return true;
}

void retry_tracker_t::failed(int32_t key, time_point_t at) {
    std::erase_if(entries_, [at](const auto& entry) { return at - entry.second.back() >= forgotten_after; });
    entry_t& failures = entries_[key];
    if (failures.size() + 1 == std::size(waits))
        failures.erase(failures.begin());
    failures.push_back(at);
}

void retry_tracker_t::succeeded(int32_t key, time_point_t since) {
    const auto found = entries_.find(key);
    if (found == entries_.end())
        return;
    std::erase_if(found->second, [&](time_point_t failure) { return failure < since; });
    if (found->second.empty())
        entries_.erase(key);
}

} // namespace base
