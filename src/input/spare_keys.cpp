#include "input/spare_keys.h"

#include <X11/XKBlib.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>

#include <algorithm>

#include "base/system/clocks.h"

namespace app {

// After its last key a character stays on its keycode for so long. An idle program has looked it up after
// 50 ms, one on a loaded machine sometimes not after 200.
static constexpr uint64_t least_keep_us = 500'000;

// Of each change, a program asks the server what is new. Where that takes as long as the next change, it
// comes ever later to the keys: so many answers fit between two changes.
static constexpr uint64_t answers_in_a_change = 3;

static constexpr uint64_t change_us = 5'000; // between two changes, of which every program hears

// Between any key and a change. At its first key a program reads the keymap and asks to hear of changes, and
// misses one between the two.
static constexpr uint64_t press_us = 10'000;

static uint64_t now_us() {
    return monotonic_ms() * 1000;
}

static void set_symbols(x_dispatcher_t& x11, uint8_t keycode, uint32_t keysym) {
    KeySym symbols[] = {keysym, keysym, keysym, keysym}; // whatever modifiers are on
    XChangeKeyboardMapping(x11.display(), keycode, keysym ? 4 : 1, symbols, 1);
}

// What stands on the keycodes is kept at the root window as well, as pairs of keycode and keysym.
spare_keys_t::spare_keys_t(x_dispatcher_t& x11)
    : x11_(x11), property_(XInternAtom(x11.display(), "_KELVANE_SPARE_KEYS", False)) {
    const std::vector<unsigned long> pairs = x11_.root_property(property_, XA_CARDINAL, true);
    for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
        const auto keycode = static_cast<uint8_t>(pairs[i]);
        if (keycode >= 8 && pairs[i + 1] &&
            XkbKeycodeToKeysym(x11_.display(), keycode, 0, 0) == pairs[i + 1]) // else it has a new use
            set_symbols(x11_, keycode, 0);
    }
    XSync(x11_.display(), False);
}

spare_keys_t::~spare_keys_t() {
    for (key_t& key : keys_) {
        if (key.keysym)
            set(key, 0);
    }
    XDeleteProperty(x11_.display(), x11_.root_window(), property_);
    XSync(x11_.display(), False);
}

void spare_keys_t::set_keycodes(const std::map<uint8_t, uint32_t>& keycodes) {
    const std::vector<key_t> before = std::exchange(keys_, {});
    for (const auto& [keycode, keysym] : keycodes) {
        const auto known = std::ranges::find(before, keycode, &key_t::keycode);
        keys_.push_back({keycode, keysym, known != before.end() ? known->last_use_us : 0});
    }
}

uint32_t spare_keys_t::keysym(uint8_t keycode) const {
    const auto key = std::ranges::find(keys_, keycode, &key_t::keycode);
    return key != keys_.end() ? key->keysym : 0;
}

uint32_t spare_keys_t::needed_us() const {
    uint64_t last_use = 0;
    for (const key_t& key : keys_)
        last_use = std::max(last_use, key.last_use_us);
    const uint64_t silence = now_us() - last_use;
    return last_use && silence < keep_us() ? static_cast<uint32_t>(keep_us() - silence) : 0;
}

uint64_t spare_keys_t::keep_us() const {
    return std::max(least_keep_us, answers_in_a_change * answer_us_ * keys_.size());
}

spare_keys_t::found_t spare_keys_t::take(uint32_t keysym, const std::vector<uint8_t>& down) {
    const auto known = std::ranges::find(keys_, keysym, &key_t::keysym);
    if (known != keys_.end())
        return {.keycode = known->keycode};

    key_t* oldest = nullptr;
    for (key_t& key : keys_) {
        if (std::ranges::count(down, key.keycode) == 0 && (!oldest || key.last_use_us < oldest->last_use_us))
            oldest = &key;
    }
    if (!oldest)
        return {};
    const uint64_t now = now_us();
    const uint64_t free_at = std::max({oldest->last_use_us ? oldest->last_use_us + keep_us() : 0,
                                       last_change_us_ + change_us,
                                       last_press_us_ + press_us});
    if (now < free_at)
        return {.wait_us = static_cast<uint32_t>(free_at - now)};
    last_change_us_ = now;
    set(*oldest, keysym);
    XSync(x11_.display(), False);
    answer_us_ = std::max(now_us() - now, answer_us_ * 7 / 8);
    return {.keycode = oldest->keycode, .is_new = true};
}

void spare_keys_t::touch(uint8_t keycode) {
    last_press_us_ = now_us();
    const auto key = std::ranges::find(keys_, keycode, &key_t::keycode);
    if (key != keys_.end())
        key->last_use_us = last_press_us_;
}

void spare_keys_t::set(key_t& key, uint32_t keysym) {
    key.keysym = keysym;
    std::vector<unsigned long> pairs;
    for (const key_t& one : keys_) {
        if (one.keysym)
            pairs.insert(pairs.end(), {one.keycode, one.keysym});
    }
    XChangeProperty(x11_.display(), // first: this process may be killed at any moment
                    x11_.root_window(),
                    property_,
                    XA_CARDINAL,
                    32,
                    PropModeReplace,
                    reinterpret_cast<const unsigned char*>(pairs.data()),
                    static_cast<int>(pairs.size()));
    set_symbols(x11_, key.keycode, keysym);
}

} // namespace app
