#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <deque>
#include <memory>

#include "base/names.h"
#include "display/x_dispatcher.h"
#include "input/key_composer.h"

struct _XkbDesc;

namespace app {

// What keys mean that another program has borrowed. "xdotool type", on-screen keyboards and text expanders
// put a character on a free keycode, press it, and take it back some milliseconds later. A window that looks
// it up only then finds another character, or none. This follows the keymap, and knows what it was:
//
//   borrowed_keys_t borrowed_keys(x11);
//   borrowed_keys.correct(event); // before key_composer_t::handle_key(event)
//
// It also gives a command its Latin letter where the user writes in another alphabet, as his programs do.
class borrowed_keys_t {
public:
    explicit borrowed_keys_t(x_dispatcher_t& x11);
    ~borrowed_keys_t();

    void correct(view_key_event_t& event); // on any thread; it waits for "x11"

private:
    static constexpr uint32_t group_count = 4, state_count = 8;
    struct meaning_t {
        uint32_t since; // the X server's time
        uint8_t keycode;
        bool is_known; // else it is given back, or was so before it could be read
        std::array<uint32_t, group_count * state_count>
            keysyms; // by layout, and by the modifiers that are on
    };

    using keymap_t = std::unique_ptr<_XkbDesc, void (*)(_XkbDesc*)>;

    void read_keymap();
    void on_event(_XEvent& event);
    bool is_lent_anew(int key) const;
    bool is_about(const _XEvent& event, int key) const;
    const meaning_t* find_meaning(uint8_t keycode, uint32_t time) const;
    void find_command(view_key_event_t& event) const;

    x_dispatcher_t& x11_;

    // Only "x11" touches what follows.
    int xkb_event_ = 0;
    uint32_t injected_keyboard_ = 0;
    keymap_t keymap_;
    std::bitset<256> own_;                       // keys with a meaning of their own: nobody borrows these
    std::array<unsigned long, 256> own_since_{}; // by the request that has brought the keymap
    std::deque<meaning_t> meanings_;             // the newest is the last
};

} // namespace app
