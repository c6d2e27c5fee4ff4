#include "display/link_quality_tuner.h"

#include <algorithm>
#include <array>
#include <utility>

namespace app {

namespace {

constexpr quality_preset_t unmeasured = {7, 20, 0};

struct band_t {
    double lowest_rate;                      // in bytes a millisecond
    std::array<quality_preset_t, 3> presets; // for quality, balanced, for speed
};
constexpr std::array<band_t, 5> bands = {{{1500, {{{9, 45, 32}, {9, 45, 32}, {8, 35, 16}}}},
                                          {500, {{{9, 45, 16}, {7, 35, 14}, {4, 25, 10}}}},
                                          {250, {{{9, 35, 16}, {7, 25, 12}, {4, 15, 8}}}},
                                          {90, {{{7, 15, 12}, {5, 10, 8}, {3, 5, 6}}}},
                                          {0, {{{5, 5, 8}, {3, 2, 4}, {2, 0, 2}}}}}};

// The first rates over a relay say little.
constexpr uint64_t relay_settles_ms = 2500;

} // namespace

link_quality_tuner_t::link_quality_tuner_t(callable_t<void(const quality_preset_t&)> apply)
    : apply_(std::move(apply)) {}

void link_quality_tuner_t::set_mode(int32_t mode, uint64_t now_ms) {
    const std::lock_guard guard(mutex_);
    if (mode < 1 || mode > static_cast<int32_t>(bands[0].presets.size())) {
        kind_ = {};
        return;
    }
    kind_ = static_cast<uint32_t>(mode - 1);
    band_ = UINT32_MAX;
    guessed_ = {}; // the viewer may have set another quality meanwhile, also with the same wish
    apply_if_due(now_ms);
}

void link_quality_tuner_t::set_route(bool is_direct, bool is_local, uint64_t now_ms) {
    const std::lock_guard guard(mutex_);
    log_write_l6(log_, "%s, %s", is_direct ? "direct" : "tunnel", is_local ? "LAN" : "internet");
    is_direct_ = is_direct;
    is_local_ = is_local;
    route_since_ms_ = now_ms;
    rate_ = 0;
    band_ = UINT32_MAX;
    guessed_ = {};
    apply_if_due(now_ms);
}

void link_quality_tuner_t::measure(double bytes_per_ms, uint64_t now_ms) {
    const std::lock_guard guard(mutex_);
    const double old_rate = std::exchange(rate_, std::max(bytes_per_ms, 0.0));
    if (rate_ > 0)
        apply_if_due(now_ms);
    else if (old_rate > 0 && kind_ && band_ == UINT32_MAX)
        apply_(unmeasured);
}

void link_quality_tuner_t::apply_if_due(uint64_t now_ms) {
    if (!kind_ || !route_since_ms_)
        return;
    const bool is_settled = is_direct_ || now_ms >= *route_since_ms_ + relay_settles_ms;
    const bool is_measured = rate_ > 0 && is_settled;
    if (!is_measured && (!is_local_ || guessed_))
        return;
    const double rate = is_measured ? rate_ : bands.front().lowest_rate;
    uint32_t band = 0;
    while (rate < bands[band].lowest_rate)
        ++band;
    if (band >= band_)
        return;
    if (is_measured && band > 0) // the highest rates are guessed by what a router has let through at once
        band_ = band;
    const quality_preset_t& preset = bands[band].presets[*kind_];
    if (guessed_ == preset)
        return;
    log_write_l6(log_, "%u bytes/ms: level %u", static_cast<uint32_t>(rate), preset.level);
    guessed_ = preset;
    apply_(preset);
}

} // namespace app
