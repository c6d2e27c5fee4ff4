#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <utility>

#include "base/containers/callable.h"
#include "base/names.h"
#include "display/x_dispatcher.h"

namespace app {

// Which key writes a character, and with which modifiers, on the keyboard that viewers type on: XTEST's. Each
// keyboard has a keymap of its own, and the core keyboard only shows that of the one used last.
//
// A modifier is a bit of X's mask, from ShiftMask to Mod5Mask. All of this belongs to "x11".
class keyboard_map_t {
public:
    explicit keyboard_map_t(x_dispatcher_t& x11);
    ~keyboard_map_t();

    bool is_stale() const { return is_stale_; } // the keymap has changed
    // What `lent` tells of a keycode is no use of it: the keysym that it writes meanwhile, or 0.
    void read(const callable_t<uint32_t(uint8_t keycode)>& lent);

    struct way_t { // to write a character
        uint8_t group = 0;
        uint8_t keycode = 0;
        uint8_t looks_at = 0; // the modifiers that matter for this key
        uint8_t wanted = 0;   // those of them that have to be on
    };
    // The way for which the fewest modifiers have to change, and none of those that stay.
    std::optional<way_t> find(char32_t character, uint8_t group, uint8_t modifiers, uint8_t staying) const;
    uint8_t group_count() const { return group_count_; }

    uint8_t modifiers_of(uint8_t keycode) const { return key_modifiers_[keycode]; }
    uint8_t key_of_modifier(uint8_t modifier) const; // 0 where none chooses it for as long as it is down
    uint8_t num_lock() const { return num_lock_; }
    uint8_t shortcuts() const {
        return shortcuts_;
    } // Control, Alt, Super: they make a command of a character

    // Without a use on any keyboard, each with the keysym that is lent to it.
    const std::map<uint8_t, uint32_t>& free_keycodes() const { return free_keycodes_; }

private:
    void on_event(_XEvent& event);

    x_dispatcher_t& x11_;
    const int xkb_event_;
    const uint32_t keyboard_;
    bool is_stale_ = true;
    std::multimap<std::pair<uint8_t, char32_t>, way_t> ways_; // by group and character
    std::array<uint8_t, 256> key_modifiers_{};
    std::array<uint8_t, 8> modifier_keys_{};
    uint8_t group_count_ = 0;
    uint8_t num_lock_ = 0;
    uint8_t shortcuts_ = 0;
    std::map<uint8_t, uint32_t> free_keycodes_;
};

} // namespace app
