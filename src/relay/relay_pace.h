#pragma once

#include <algorithm>
#include <cstdint>

#include "base/system/random.h"

namespace vorlix {

// A time that grows with each attempt, so that whoever is down isn't asked without pause, and varies, so that
// not all computers ask at the same moment.
struct growing_time_t {
    uint32_t first_ms;
    uint32_t longest_ms;
    double factor;
    double variation; // of each time, as a share of it

    uint32_t next(uint32_t ms) const {
        return static_cast<uint32_t>(std::min<double>(longest_ms, ms * factor));
    }
    uint32_t vary(uint32_t ms) const {
        const auto most = static_cast<uint32_t>(ms * variation);
        return ms - most + base::random_below(2 * most);
    }
    friend bool operator==(const growing_time_t&, const growing_time_t&) = default;
};

// How patiently a computer looks for a relay, and waits for it.
struct relay_pace_t {
    bool is_quick;                 // the relay is told, too
    uint32_t echo_ms;              // how often a relay is asked whether it is there
    growing_time_t pause;          // after all ways have failed; the first one is shorter: first_pause()
    growing_time_t attempt;        // the longest for one way to one relay; grows with each pause
    uint32_t refused_ms = 3600000; // about so long a relay is left alone that doesn't want this computer

    friend bool operator==(const relay_pace_t&, const relay_pace_t&) = default;
};

// Who has lost a relay that only starts anew is back soon, but not at the same moment as all others.
inline uint32_t first_pause() { // ms
    return base::random_between(500, 8000);
}

inline constexpr relay_pace_t usual_pace = {false, 30000, {60000, 120000, 1.5, 0.2}, {30000, 60000, 6, 0}};
inline constexpr relay_pace_t quick_pace = { // somebody waits
    true,
    20000,
    {5000, 60000, 3, 0.2},
    {5000, 60000, 6, 0}};

} // namespace vorlix
