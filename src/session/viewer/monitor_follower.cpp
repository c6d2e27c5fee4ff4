#include "session/viewer/monitor_follower.h"

#include <algorithm>
#include <utility>

namespace app {

monitor_follower_t::monitor_follower_t(config_store_t& settings, const callable_t<void()>& on_change)
    : after_change_(settings, layer_id_t::none, "kl.session.timeout.monitor_switch", on_change),
      after_pointer_(settings, layer_id_t::none, "kl.session.timeout.monitor_switch.after_mouse", on_change),
      after_follow_(settings, layer_id_t::none, "kl.session.timeout.monitor_switch.after_focus", on_change) {}

void monitor_follower_t::set_active(int32_t monitor, uint64_t now_ms) {
    if (std::exchange(active_, monitor) == monitor)
        return;
    change_ms_ = now_ms;
    is_open_ = true;
}

std::optional<uint64_t> monitor_follower_t::due_ms() const {
    const auto after = [](uint64_t time_ms, const setting_t<uint64_t>& pause) {
        constexpr uint64_t day_ms = 86'400'000; // beyond that, somebody means "never"
        return time_ms + std::min(pause.get(), day_ms);
    };
    if (!is_open_ || active_ < 0 || active_ == seen_)
        return {};
    uint64_t due = after(change_ms_, after_change_);
    if (pointer_ms_)
        due = std::max(due, after(*pointer_ms_, after_pointer_));
    if (follow_ms_)
        due = std::max(due, after(*follow_ms_, after_follow_));
    return due;
}

uint8_t monitor_follower_t::follow(uint64_t now_ms) {
    follow_ms_ = now_ms;
    is_open_ = false;
    seen_ = active_;
    return static_cast<uint8_t>(active_);
}

} // namespace app
