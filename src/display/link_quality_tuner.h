#pragma once

#include <cstdint>
#include <mutex>
#include <optional>

#include "base/containers/callable.h"
#include "base/errors/log.h"
#include "base/names.h"

namespace app {

struct quality_preset_t {
    uint32_t level;       // of the picture, 0 to 9: what is shown is sent anew at once
    uint32_t vp8_quality; // 0 to 63
    uint32_t sound;       // 0 where it stays as it is

    friend bool operator==(const quality_preset_t&, const quality_preset_t&) = default;
};

// Chooses the quality that a line can carry: for each route between the computers, and whenever the viewer
// asks for it. It only rises from there, as the first rates may be those of a line that was hardly used. A
// local network is taken for a fast one until it has been measured, since there may be a VPN or a weak radio
// in it. For any thread.
class link_quality_tuner_t {
public:
    explicit link_quality_tuner_t(callable_t<void(const quality_preset_t&)> apply); // posts, and never waits

    // What the viewer asks for with command 7: 0 leaves the quality alone, 1 prefers quality, 2 is balanced,
    // 3 prefers speed.
    void set_mode(int32_t mode, uint64_t now_ms);
    void set_route(bool is_direct, bool is_local, uint64_t now_ms); // local: within one network
    void measure(double bytes_per_ms, uint64_t now_ms);             // what the line carries; 0 if unknown

private:
    void apply_if_due(uint64_t now_ms);

    const log_source_t log_{"quality tuner"};
    const callable_t<void(const quality_preset_t&)> apply_;

    std::mutex mutex_;
    std::optional<uint32_t> kind_; // the table's column; none while it is off
    std::optional<uint64_t> route_since_ms_;
    bool is_direct_ = false;
    bool is_local_ = false;
    double rate_ = 0;                         // 0 while it isn't known
    uint32_t band_ = UINT32_MAX;              // that was chosen for a rate
    std::optional<quality_preset_t> guessed_; // for a local network, before there was one
};

} // namespace app
