#pragma once

#include <cstdint>

#include "base/text/string.h"

namespace peer {

using base::string_t;

// How it stands with one feature of a session. Four facts are kept apart: the local rules allow it, somebody
// has switched it on or off (at first neither), and the computer can do it. The bits travel between
// computers.
class feature_state_t {
public:
    constexpr feature_state_t() = default;
    constexpr explicit feature_state_t(uint32_t value) : value_(value) {}

    constexpr uint32_t value() const { return value_; }
    constexpr bool is_allowed() const { return value_ & allowed; }
    constexpr bool is_enabled() const { return value_ & enabled; }
    constexpr bool is_disabled() const { return value_ & disabled; }
    constexpr bool is_supported() const { return value_ & supported; }
    constexpr bool is_active() const { return is_allowed() && is_supported() && is_enabled(); }

    constexpr void set_allowed(bool on) { set(allowed, on); }
    constexpr void set_supported(bool on) { set(supported, on); }
    constexpr void set_enabled(bool on) {
        set(enabled, on);
        set(disabled, !on);
    }

    string_t to_string() const; // "(enabled allowed supported)"

    friend constexpr bool operator==(feature_state_t, feature_state_t) = default;

private:
    static constexpr uint32_t allowed = 1, enabled = 2, disabled = 4, supported = 8;

    constexpr void set(uint32_t bit, bool on) { value_ = on ? value_ | bit : value_ & ~bit; }

    uint32_t value_ = supported;
};

} // namespace peer
