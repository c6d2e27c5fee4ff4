#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

#include "base/errors/log.h"
#include "base/names.h"
#include "base/system/geometry.h"
#include "display/x_dispatcher.h"
#include "input/keyboard_map.h"
#include "input/spare_keys.h"
#include "protocol/peer/records.h"

namespace app {

// The keyboard and the pointer of this desktop in the hands of all viewers:
//
//   viewer ── input_receiver_t ──┐
//                                ├── input_injector_t ── XTEST ── programs
//   viewer ── input_receiver_t ──┘
//
// Between two of their events exactly those keys and buttons are down that some viewer holds, whatever it
// took to write a character. When it begins, it lets go of what a killed predecessor has left down.
class input_injector_t {
public:
    explicit input_injector_t(x_dispatcher_t& x11); // which outlives it
    ~input_injector_t();                            // after all receivers

    // Where the local user decides about the viewers: no viewer presses a button on such a window, nor a key
    // while it has the keyboard, but for those that lead to another window. Both hold when they return; the
    // caller holds no lock.
    void protect_window(unsigned long window);
    void unprotect_window(unsigned long window);
    // Is called on "x11" for each, before these return. There is one listener, and none at first.
    void on_protection(callable_t<void(unsigned long window, bool on)> listener) {
        protection_listener_ = std::move(listener);
    }
    // Is called on "x11" whenever a viewer wants to click there. Once this returns, the one before isn't.
    void on_refused_click(callable_t<void()> listener);

    // Whether a viewer has just put the pointer there: whoever presses a button now means another place. Any
    // thread.
    bool has_moved_pointer_to(point_t place) const;

    // The rest is for the receivers, which are the viewers here, and runs on "x11".

    struct typed_key_t {
        peer::key_t::op_t op = peer::key_t::op_t::key;
        uint16_t key = 0;
        char32_t character = 0;
    };
    enum class outcome_t { done, refused, busy }; // busy: ask again after wait_us()

    outcome_t press_key(const void* viewer, const typed_key_t& key); // again and again types it again
    void release_key(const void* viewer, const typed_key_t& key);
    uint32_t wait_us() const { return wait_us_; }
    void set_locks(bool caps_lock, bool num_lock);

    bool move_pointer(point_t place); // false on a protected window
    bool press_button(const void* viewer, point_t place, int button);
    void release_button(const void* viewer, int button); // where the pointer is
    bool turn_wheel(point_t place, bool is_up);

    void release_all(const void* viewer);

private:
    struct held_key_t {
        const void* viewer;
        typed_key_t key;
        uint8_t keycode;
    };
    struct held_button_t {
        const void* viewer;
        int button;
    };
    struct state_t {
        uint8_t modifiers, locked_modifiers, group, locked_group;
    };

    void on_controls(_XEvent& event);
    void set_key_controls(bool on);
    state_t state() const;
    void refresh_keymap();
    bool changes_windows(const typed_key_t& key, uint8_t keycode) const;
    bool is_down(uint8_t keycode) const;
    void play(uint8_t keycode, bool is_down);
    void press(const void* viewer, const typed_key_t& key, uint8_t keycode);
    void press_modifiers_again();
    std::optional<keyboard_map_t::way_t> find_way(char32_t character, const state_t& state) const;
    void press_with(const keyboard_map_t::way_t& way, const state_t& state, const callable_t<void()>& press);
    void let_go(const held_key_t& held);

    void put_pointer(point_t place);
    unsigned real_button(int button) const;
    bool is_protected(point_t place) const;
    bool has_protected_focus() const;
    unsigned long top_window(unsigned long window) const;

    const log_source_t log_{"input injector"};
    x_dispatcher_t& x11_;
    int xkb_event_ = 0;

    mutable std::mutex mutex_;            // guards these two
    std::array<point_t, 32> last_places_; // more than a button's press can be late
    size_t moves_ = 0;

    // Only "x11" touches what follows.
    std::vector<unsigned long> protected_;
    callable_t<void(unsigned long window, bool on)> protection_listener_ = [](unsigned long, bool) {};
    callable_t<void()> refused_click_;
    std::unique_ptr<keyboard_map_t> map_;
    std::unique_ptr<spare_keys_t> spare_keys_;
    std::vector<held_key_t> keys_;
    std::vector<held_button_t> buttons_;
    uint32_t wait_us_ = 0;
};

} // namespace app
