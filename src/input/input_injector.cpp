#include "input/input_injector.h"

#include <X11/XKBlib.h>
#include <X11/extensions/XTest.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <span>

#include "base/system/clocks.h"
#include "input/input_devices.h"
#include "input/key_codes.h"

namespace app {

using op_t = peer::key_t::op_t;

input_injector_t::input_injector_t(x_dispatcher_t& x11) : x11_(x11) {
    x11_.send([this] {
        for (const input_device_t& device : input_devices(x11_)) {
            if (device.is_injected)
                release_device(x11_, device.id);
        }
        xkb_event_ = select_xkb_events(x11_);
        x11_.add_handler(xkb_event_, {this, &input_injector_t::on_controls});
        set_key_controls(false);
        spare_keys_ = std::make_unique<spare_keys_t>(x11_);
        map_ = std::make_unique<keyboard_map_t>(x11_);
    });
}

input_injector_t::~input_injector_t() {
    uint32_t needed_us = 0;
    x11_.send([&] {
        x11_.remove_handler(xkb_event_, this);
        needed_us = spare_keys_->needed_us();
    });
    sleep_ms(needed_us / 1000); // here, where nobody else waits for it
    x11_.send([this] {
        map_.reset();
        spare_keys_.reset();
        set_key_controls(true);
        XSync(x11_.display(), False);
    });
}

// What helps a hand at a real keyboard: a key that it holds repeats, one that it touches doesn't count, and
// Shift waits for the next one.
static constexpr unsigned for_hands =
    XkbRepeatKeysMask | XkbSlowKeysMask | XkbBounceKeysMask | XkbStickyKeysMask;

// The viewers' keys repeat at the viewers'. X would repeat one whose release the line holds up. Real
// keyboards keep what their user has chosen, also when this process is killed: only XTEST's changes. Where it
// has been used last, the desktop's own keyboard is still a copy of what it was.
void input_injector_t::set_key_controls(bool on) {
    const uint32_t keyboard = injected_keyboard(x11_);
    if (keyboard == XkbUseCoreKbd)
        return;
    const std::vector<input_device_t> devices = input_devices(x11_);
    const auto real = std::ranges::find_if(
        devices, [](const input_device_t& device) { return device.is_keyboard && !device.is_injected; });
    unsigned controls = on ? XkbRepeatKeysMask : 0;
    if (on && real != devices.end())
        controls = key_controls(x11_, real->id) & for_hands;
    XkbChangeEnabledControls(x11_.display(), keyboard, for_hands, controls);
    if (real != devices.end() && keyboard_used_last(x11_) == keyboard)
        use_keyboard(x11_, real->id);
}

// The desktop's settings apply to all keyboards.
void input_injector_t::on_controls(XEvent& event) {
    const XkbEvent& xkb = reinterpret_cast<XkbEvent&>(event);
    if (xkb.any.xkb_type == XkbControlsNotify &&
        xkb.ctrls.enabled_ctrl_changes & xkb.ctrls.enabled_ctrls & for_hands &&
        xkb.any.device == injected_keyboard(x11_))
        set_key_controls(false);
}

// Keys

input_injector_t::state_t input_injector_t::state() const {
    XkbStateRec state{};
    XkbGetState(x11_.display(), XkbUseCoreKbd, &state);
    return {state.mods, state.locked_mods, state.group, state.locked_group};
}

void input_injector_t::refresh_keymap() {
    if (!map_->is_stale())
        return;
    map_->read({spare_keys_.get(), &spare_keys_t::keysym});
    spare_keys_->set_keycodes(map_->free_keycodes());
}

bool input_injector_t::is_down(uint8_t keycode) const {
    return std::ranges::find(keys_, keycode, &held_key_t::keycode) != keys_.end();
}

void input_injector_t::play(uint8_t keycode, bool is_down) {
    XTestFakeKeyEvent(x11_.display(), keycode, is_down, 0);
}

void input_injector_t::press(const void* viewer, const typed_key_t& key, uint8_t keycode) {
    spare_keys_->touch(keycode);
    if (!is_down(keycode)) {
        play(keycode, true);
    } else if (!map_->modifiers_of(keycode)) { // somebody holds it: it types again
        play(keycode, false);
        play(keycode, true);
    }
    const bool is_held = std::ranges::any_of(keys_, [&](const held_key_t& held) {
        return held.viewer == viewer && held.keycode == keycode && held.key.key == key.key &&
               held.key.character == key.character;
    });
    if (!is_held)
        keys_.push_back({viewer, key, keycode});
}

// Programs such as those made with Qt forget them when the keymap changes. Control, Alt and Super would do
// something by themselves.
void input_injector_t::press_modifiers_again() {
    std::vector<uint8_t> again;
    for (const held_key_t& held : keys_) {
        const uint8_t modifiers = map_->modifiers_of(held.keycode);
        if (modifiers && !(modifiers & (map_->shortcuts() | LockMask | map_->num_lock())) &&
            std::ranges::count(again, held.keycode) == 0)
            again.push_back(held.keycode);
    }
    for (const bool is_down : {false, true}) {
        for (const uint8_t keycode : again)
            play(keycode, is_down);
    }
}

// In the active group, or in another one that is switched to for as long as it takes. For a command it isn't:
// in another alphabet, programs know Control + Z by the letter that its key has in one of the other groups.
std::optional<keyboard_map_t::way_t> input_injector_t::find_way(char32_t character,
                                                                const state_t& state) const {
    const auto find = [&](uint8_t group) {
        return map_->find(character, group, state.modifiers, map_->shortcuts());
    };
    const bool is_command = state.modifiers & map_->shortcuts();
    auto way = find(state.group);
    if (is_command && character > U'~') // commands have Latin letters
        return way;
    for (uint8_t group = 0; !way && group < map_->group_count(); ++group)
        way = find(group);
    if (way && is_command)
        way->group = state.group;
    return way;
}

// Presses and releases modifiers, so that exactly the wanted ones of those are on that the key looks at.
void input_injector_t::press_with(const keyboard_map_t::way_t& way, const state_t& state,
                                  const callable_t<void()>& press) {
    const auto changes = static_cast<uint8_t>((state.modifiers ^ way.wanted) & way.looks_at);
    std::vector<uint8_t> pressed, released;
    uint8_t locks = 0; // changed without a key: lock keys would toggle, and there may be none
    for (uint8_t bit = ShiftMask; bit; bit = static_cast<uint8_t>(bit << 1)) {
        if (!(changes & bit))
            continue;
        if (const uint8_t key = map_->key_of_modifier(bit); way.wanted & bit && key) {
            pressed.push_back(key);
        } else if (way.wanted & bit || state.locked_modifiers & bit) {
            locks |= bit;
        }
        for (const held_key_t& held : keys_) {
            if (!(way.wanted & bit) && map_->modifiers_of(held.keycode) & bit &&
                std::ranges::count(released, held.keycode) == 0)
                released.push_back(held.keycode);
        }
    }

    Display* const display = x11_.display();
    if (way.group != state.group)
        XkbLockGroup(display, XkbUseCoreKbd, way.group);
    if (locks)
        XkbLockModifiers(display, XkbUseCoreKbd, locks, way.wanted);
    for (const uint8_t key : released)
        play(key, false);
    for (const uint8_t key : pressed)
        play(key, true);
    press();
    for (const uint8_t key : pressed)
        play(key, false);
    for (const uint8_t key : released)
        play(key, true);
    if (locks)
        XkbLockModifiers(display, XkbUseCoreKbd, locks, state.locked_modifiers);
    if (way.group != state.group)
        XkbLockGroup(display, XkbUseCoreKbd, state.locked_group);
}

// Modifiers alone, and Alt + Tab.
bool input_injector_t::changes_windows(const typed_key_t& key, uint8_t keycode) const {
    if (key.op != op_t::key)
        return false;
    return map_->modifiers_of(keycode) ||
           (key.key == KC_TAB && state().modifiers & map_->shortcuts() & ~ControlMask);
}

input_injector_t::outcome_t input_injector_t::press_key(const void* viewer, const typed_key_t& key) {
    refresh_keymap();
    const uint8_t own_keycode = key_code_to_x_keycode(key.key);
    if (has_protected_focus() && !changes_windows(key, own_keycode))
        return outcome_t::refused;

    // One key of a viewer can't be down twice: with another character, its release has been lost.
    const auto same = std::ranges::find_if(keys_, [&](const held_key_t& held) {
        return held.viewer == viewer && held.key.key == key.key && key.key &&
               held.key.character != key.character;
    });
    if (same != keys_.end())
        release_key(viewer, same->key);

    if (key.op == op_t::key) {
        if (!own_keycode) {
            log_write_l5(log_, "no key is %s", key_code_name(key.key));
            return outcome_t::refused;
        }
        if (key.key == KC_RALT) // AltGr comes as both from some keyboards
            release_key(viewer, {.key = KC_LCTRL});
        press(viewer, key, own_keycode);
        return outcome_t::done;
    }

    const state_t now = state();
    std::optional<keyboard_map_t::way_t> way = find_way(key.character, now);
    if (!way && now.modifiers & map_->shortcuts() && own_keycode) {
        press(viewer, key, own_keycode); // Control+C in another alphabet
        return outcome_t::done;
    }
    if (!way) {
        const uint32_t keysym = xkb_utf32_to_keysym(key.character);
        std::vector<uint8_t> down;
        for (const held_key_t& held : keys_)
            down.push_back(held.keycode);
        const spare_keys_t::found_t found =
            keysym ? spare_keys_->take(keysym, down) : spare_keys_t::found_t();
        if (found.wait_us) {
            wait_us_ = found.wait_us;
            return outcome_t::busy;
        }
        if (!found.keycode) {
            log_write_l5(log_, "a character can't be typed");
            return outcome_t::refused;
        }
        way = {.group = now.group, .keycode = found.keycode, .looks_at = LockMask, .wanted = 0};
        if (found.is_new)
            press_modifiers_again();
    }
    press_with(*way, now, [&] { press(viewer, key, way->keycode); });
    return outcome_t::done;
}

void input_injector_t::release_key(const void* viewer, const typed_key_t& key) {
    const auto found = std::ranges::find_if(keys_, [&](const held_key_t& held) {
        return held.viewer == viewer &&
               (key.key ? held.key.key == key.key : held.key.character == key.character);
    });
    if (found == keys_.end())
        return;
    const held_key_t held = *found;
    keys_.erase(found);
    let_go(held);
}

void input_injector_t::let_go(const held_key_t& held) {
    if (!is_down(held.keycode))
        play(held.keycode, false);
}

void input_injector_t::set_locks(bool caps_lock, bool num_lock) {
    refresh_keymap();
    const auto locks = static_cast<uint8_t>(LockMask | map_->num_lock());
    const auto wanted = static_cast<uint8_t>((caps_lock ? LockMask : 0) | (num_lock ? map_->num_lock() : 0));
    if ((state().locked_modifiers & locks) != wanted)
        XkbLockModifiers(x11_.display(), XkbUseCoreKbd, locks, wanted);
}

void input_injector_t::release_all(const void* viewer) {
    while (true) {
        const auto held = std::ranges::find(keys_, viewer, &held_key_t::viewer);
        if (held == keys_.end())
            break;
        const held_key_t gone = *held;
        keys_.erase(held);
        let_go(gone);
    }
    while (true) {
        const auto held = std::ranges::find(buttons_, viewer, &held_button_t::viewer);
        if (held == buttons_.end())
            break;
        release_button(viewer, held->button);
    }
    XFlush(x11_.display());
}

// The pointer

void input_injector_t::put_pointer(point_t place) {
    {
        const std::lock_guard guard(mutex_);
        last_places_[moves_++ % last_places_.size()] = place;
    }
    XTestFakeMotionEvent(x11_.display(), -1, place.x, place.y, 0);
}

bool input_injector_t::has_moved_pointer_to(point_t place) const {
    const std::lock_guard guard(mutex_);
    const auto end = last_places_.begin() + static_cast<ptrdiff_t>(std::min(moves_, last_places_.size()));
    return std::find(last_places_.begin(), end, place) != end;
}

bool input_injector_t::move_pointer(point_t place) {
    put_pointer(place);
    return !is_protected(place);
}

// Nothing may come between the look and the click.
class server_grab_t {
public:
    server_grab_t(Display* display, bool is_needed) : display_(is_needed ? display : nullptr) {
        if (display_)
            XGrabServer(display_);
    }
    ~server_grab_t() {
        if (display_) {
            XUngrabServer(display_);
            XFlush(display_);
        }
    }

private:
    Display* const display_;
};

// XTEST's buttons are exchanged as the real ones are, as for a left hand. The viewer has chosen his own.
unsigned input_injector_t::real_button(int button) const {
    std::array<unsigned char, 255> meanings{};
    const int count = XGetPointerMapping(x11_.display(), meanings.data(), static_cast<int>(meanings.size()));
    const auto end = meanings.begin() + std::min(count, static_cast<int>(meanings.size()));
    const auto found = std::find(meanings.begin(), end, button);
    return static_cast<unsigned>(found != end ? found - meanings.begin() + 1 : button);
}

bool input_injector_t::press_button(const void* viewer, point_t place, int button) {
    const server_grab_t grab(x11_.display(), !protected_.empty());
    if (is_protected(place)) {
        if (refused_click_)
            refused_click_();
        return false;
    }
    const bool was_down = std::ranges::find(buttons_, button, &held_button_t::button) != buttons_.end();
    const bool is_held = std::ranges::any_of(
        buttons_, [&](const held_button_t& held) { return held.viewer == viewer && held.button == button; });
    if (!is_held)
        buttons_.push_back({viewer, button});
    put_pointer(place);
    if (!was_down)
        XTestFakeButtonEvent(x11_.display(), real_button(button), True, 0);
    return true;
}

void input_injector_t::release_button(const void* viewer, int button) {
    const size_t erased = std::erase_if(
        buttons_, [&](const held_button_t& held) { return held.viewer == viewer && held.button == button; });
    if (erased && std::ranges::find(buttons_, button, &held_button_t::button) == buttons_.end())
        XTestFakeButtonEvent(x11_.display(), real_button(button), False, 0);
}

bool input_injector_t::turn_wheel(point_t place, bool is_up) {
    const server_grab_t grab(x11_.display(), !protected_.empty());
    if (is_protected(place))
        return false;
    put_pointer(place);
    const unsigned button = real_button(is_up ? 4 : 5);
    for (const int is_down : {True, False})
        XTestFakeButtonEvent(x11_.display(), button, is_down, 0);
    return true;
}

// Protected windows

void input_injector_t::protect_window(unsigned long window) {
    x11_.send([&] {
        if (!window)
            return;
        protected_.push_back(window);
        protection_listener_(window, true);
    });
}

void input_injector_t::unprotect_window(unsigned long window) {
    x11_.send([&] {
        const auto found = std::ranges::find(protected_, window);
        if (found == protected_.end())
            return;
        protected_.erase(found);
        protection_listener_(window, false);
    });
}

void input_injector_t::on_refused_click(callable_t<void()> listener) {
    x11_.send([&] { refused_click_ = std::move(listener); });
}

bool input_injector_t::is_protected(point_t place) const {
    if (protected_.empty())
        return false;
    // From the root down through the windows in which the place lies.
    for (Window window = x11_.root_window(); window;) {
        if (std::ranges::count(protected_, window) > 0)
            return true;
        int x = 0, y = 0;
        Window child = 0;
        if (!XTranslateCoordinates(
                x11_.display(), x11_.root_window(), window, place.x, place.y, &x, &y, &child))
            return false;
        window = child;
    }
    return false;
}

unsigned long input_injector_t::top_window(unsigned long window) const {
    while (window && window != x11_.root_window()) {
        Window root = 0, parent = 0, *children = nullptr;
        unsigned count = 0;
        if (!XQueryTree(x11_.display(), window, &root, &parent, &children, &count))
            return 0;
        if (children)
            XFree(children);
        if (parent == root)
            return window;
        window = parent;
    }
    return 0;
}

bool input_injector_t::has_protected_focus() const {
    if (protected_.empty())
        return false;
    Window focus = 0;
    int revert_to = 0;
    XGetInputFocus(x11_.display(), &focus, &revert_to);
    if (focus == PointerRoot) { // the window below the pointer has it
        Window root = 0;
        int x = 0, y = 0;
        unsigned mask = 0;
        XQueryPointer(x11_.display(), x11_.root_window(), &root, &focus, &x, &y, &x, &y, &mask);
    }
    const Window top = focus ? top_window(focus) : 0;
    return top && std::ranges::any_of(protected_, [&](Window window) { return top_window(window) == top; });
}

} // namespace app
