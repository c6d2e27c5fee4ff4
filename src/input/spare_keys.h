#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "base/names.h"
#include "display/x_dispatcher.h"

namespace app {

// Keycodes that no keyboard uses write the characters that no key has: a few at a time, since a PC has 18 of
// them. Programs look up what a key means when they get to it, so a keycode keeps its character for as long
// as possible. All of this belongs to "x11".
class spare_keys_t {
public:
    explicit spare_keys_t(x_dispatcher_t& x11); // takes back what a killed predecessor has left
    ~spare_keys_t();                            // takes all characters away

    // What the free keycodes write, 0 for nothing. Those that aren't any more keep what they have now.
    void set_keycodes(const std::map<uint8_t, uint32_t>& keycodes);
    uint32_t keysym(uint8_t keycode) const; // 0 where it has none from here

    struct found_t {
        uint8_t keycode = 0;  // 0 where there is none
        uint32_t wait_us = 0; // or ask again after this time
        bool is_new = false;  // the keymap has changed for it
    };
    // The keycode that writes this keysym, as none of those does that are down.
    found_t take(uint32_t keysym, const std::vector<uint8_t>& down);
    void touch(uint8_t keycode); // any keycode, which has been pressed
    uint32_t needed_us() const;  // for so long programs may still look up the last one

private:
    struct key_t {
        uint8_t keycode;
        uint32_t keysym = 0;
        uint64_t last_use_us = 0;
    };
    void set(key_t& key, uint32_t keysym);
    uint64_t keep_us() const;

    x_dispatcher_t& x11_;
    const unsigned long property_;
    std::vector<key_t> keys_;
    uint64_t last_change_us_ = 0, last_press_us_ = 0;
    uint64_t answer_us_ = 0; // how long the server needs at the worst, of late
};

} // namespace app
