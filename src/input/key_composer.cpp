#include "input/key_composer.h"

#include <X11/X.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <algorithm>

#include "input/key_codes.h"
#include "input/keysyms.h"

namespace app {

using peer::capability_t;
using op_t = peer::key_t::op_t;

static bool is_modifier(uint32_t keysym) {
    return (keysym >= XKB_KEY_Shift_L && keysym <= XKB_KEY_Hyper_R) ||
           (keysym >= XKB_KEY_ISO_Lock && keysym <= XKB_KEY_ISO_Last_Group_Lock) ||
           keysym == XKB_KEY_Mode_switch || keysym == XKB_KEY_Num_Lock;
}

static bool chooses_level(uint32_t keysym) { // AltGr and its kind
    return (keysym >= XKB_KEY_ISO_Level3_Shift && keysym <= XKB_KEY_ISO_Level3_Lock) ||
           (keysym >= XKB_KEY_ISO_Level5_Shift && keysym <= XKB_KEY_ISO_Level5_Lock) ||
           keysym == XKB_KEY_Mode_switch;
}

// These change what his own keys write, or do nothing at all.
static bool acts_here(uint32_t keysym) {
    return keysym == XKB_KEY_VoidSymbol || keysym == XKB_KEY_Mode_switch || keysym == XKB_KEY_Shift_Lock ||
           (keysym >= XKB_KEY_ISO_Group_Latch && keysym <= XKB_KEY_ISO_Last_Group_Lock);
}

constexpr uint32_t levels = Mod3Mask | Mod5Mask; // AltGr and its kind, where they are on
constexpr uint32_t layouts = 3 << 13;            // all but the first, where one of them is active

// Alt + ^ changes windows, and waits for no letter.
static bool is_command(const view_key_event_t& event) {
    return keysym_is_dead(event.keysym) && event.state & (ControlMask | Mod1Mask | Mod4Mask) &&
           !(event.state & levels);
}

struct modifier_t {
    uint32_t bit;
    uint16_t key, other_key;
};
static constexpr modifier_t modifiers[] = {
    {ShiftMask, KC_LSHIFT, KC_RSHIFT},
    {ControlMask, KC_LCTRL, KC_RCTRL},
    {Mod1Mask, KC_LALT, KC_RALT},
    {Mod4Mask, KC_LWIN, KC_RWIN},
};

static uint32_t modifier_of(uint16_t key) {
    for (const modifier_t& modifier : modifiers) {
        if (key == modifier.key || key == modifier.other_key)
            return modifier.bit;
    }
    return 0;
}

void key_composer_t::set_peer(peer::capability_flags_t capabilities, characters_t wanted) {
    is_by_place_ = wanted == characters_t::none;
    has_keys_ = capabilities.has(capability_t::keyboard2);
    has_characters_ = has_keys_ && capabilities.has(capability_t::keyboard_unicode);
    wanted_ = has_characters_ ? wanted : characters_t::none;
}

static uint16_t locks_of(uint32_t state) {
    return static_cast<uint16_t>((state & LockMask ? peer::key_t::caps_lock : 0) |
                                 (state & Mod2Mask ? peer::key_t::num_lock : 0));
}

void key_composer_t::handle_key(const view_key_event_t& event) {
    locks_ = locks_of(event.state);
    const bool is_keypad_number = (event.keysym >= XKB_KEY_KP_0 && event.keysym <= XKB_KEY_KP_9) ||
                                  event.keysym == XKB_KEY_KP_Decimal || event.keysym == XKB_KEY_KP_Separator;
    if (is_keypad_number && !is_by_place_ && !(event.state & ShiftMask)) // on some keyboards without Num Lock
        locks_ |= peer::key_t::num_lock;
    drop_modifiers(~event.state);
    const auto found = down_.find(event.keycode);
    if (event.is_down) {
        if (found == down_.end())
            press(event);
        else // it repeats
            send(found->second, true);
    } else if (found != down_.end()) {
        const sent_t sent = found->second;
        down_.erase(found);
        send(sent, false);
    } else { // it went down in another window
        drop_modifiers(modifier_of(key_of(event, false)));
    }
}

void key_composer_t::handle_click(uint32_t state) {
    locks_ = locks_of(state); // the other computer takes them from each key that goes down
    take_modifiers(state);
}

void key_composer_t::take_modifiers(uint32_t state) {
    drop_modifiers(~state);
    for (uint8_t i = 0; i < std::size(modifiers); ++i) {
        const modifier_t& modifier = modifiers[i];
        const bool is_held =
            std::ranges::any_of(down_, [&](const auto& key) { return key.second.modifier == modifier.bit; });
        if (state & modifier.bit && !is_held)
            press(i, {op_t::key, modifier.key, 0, modifier.bit});
    }
}

void key_composer_t::drop_modifiers(uint32_t dropped) {
    for (uint8_t i = 0; i < std::size(modifiers); ++i) {
        if (dropped & modifiers[i].bit && down_.erase(i))
            send({op_t::key, modifiers[i].key, 0}, false);
    }
}

// Alt or Super open a menu when they go up alone. With Control in between they do nothing.
void key_composer_t::keep_menus_shut() {
    uint32_t held = 0;
    for (const auto& [keycode, sent] : down_)
        held |= sent.modifier;
    if (!(held & (Mod1Mask | Mod4Mask)) || held & ControlMask)
        return;
    for (const bool is_down : {true, false})
        send({op_t::key, KC_LCTRL, 0}, is_down);
}

void key_composer_t::release_keys() {
    dead_keys_.reset();
    compose_keys_.reset();
    keep_menus_shut(); // he may have turned to another window by Alt + Tab
    for (const auto& [keycode, sent] : std::exchange(down_, {}))
        send(sent, false);
}

// What the user's other programs make of the keys counts: in Brazil, an acute accent and "c" are "ç". The
// table knows what they lack.
dead_key_table_t::result_t key_composer_t::compose(uint32_t keysym, uint32_t& character) {
    const auto result = dead_keys_.lookup(keysym, character);
    uint32_t other_character = 0;
    const auto other = compose_keys_.lookup(keysym, other_character);
    if (result == dead_key_table_t::dead_key_more)
        return result;
    if (other == dead_key_table_t::dead_key_composed) {
        character = other_character;
        return other;
    }
    if (result == dead_key_table_t::dead_key_composed)
        return result;
    if (other == dead_key_table_t::dead_key_broken) // the key that breaks it goes with it
        return result == dead_key_table_t::dead_key_none ? dead_key_table_t::dead_key_more : result;
    return other == dead_key_table_t::dead_key_none ? result : other;
}

uint16_t key_composer_t::key_of(const view_key_event_t& event, bool is_by_place) const {
    const uint16_t place = event.has_place ? x_keycode_to_key_code(event.keycode) : uint16_t{KC_INVALID};
    if (is_by_place)
        return event.keysym == XKB_KEY_Break ? uint16_t{KC_BREAK} : place;
    if (acts_here(event.keysym))
        return KC_INVALID;
    if ((event.keysym == XKB_KEY_Meta_L || event.keysym == XKB_KEY_Meta_R) && !(event.state & ShiftMask))
        return KC_LWIN;                // a key of its own, not Shift and Alt
    if (event.keysym == XKB_KEY_Alt_R) // the right one may be AltGr there
        return KC_LALT;
    const uint16_t key = keysym_to_key_code(event.keysym);
    return key ? key : place;
}

void key_composer_t::press(const view_key_event_t& event) {
    const uint16_t key = key_of(event, is_by_place_);
    if (!is_modifier(event.keysym))
        take_modifiers(event.state);

    if (wanted_ != characters_t::none && !is_modifier(event.keysym) && !is_command(event)) {
        uint32_t character = 0;
        dead_key_table_t::result_t result = compose(event.keysym, character);
        if (result == dead_key_table_t::dead_key_broken) {
            send({op_t::character, KC_INVALID, character}, true);
            send({op_t::character, KC_INVALID, character}, false);
            result = compose(event.keysym, character); // it may begin another sequence
        }
        if (result == dead_key_table_t::dead_key_more)
            return; // and its release has nothing to let go
        if (result == dead_key_table_t::dead_key_composed) {
            press(event.keycode, {op_t::character, key, character});
            return;
        }
    }

    const char32_t character = event.keysym == XKB_KEY_space ? 0 : keysym_character(event.keysym);
    if (wanted_ != characters_t::none && chooses_level(event.keysym))
        return;
    // Who works here from afar has this computer switch to another layout for a character, and back. The
    // computer that is seen here only knows the usual one.
    const bool may_differ = dead_key_table_t::is_accent(character) || event.state & (levels | layouts);
    if (character && key &&
        (wanted_ == characters_t::all || (wanted_ == characters_t::accents && may_differ)))
        press(event.keycode, {op_t::char_key, key, character});
    else if (key)
        press(event.keycode, {op_t::key, key, 0, modifier_of(key_of(event, false))});
    else if (has_characters_ && character) // the keys of on-screen keyboards, for instance
        press(event.keycode, {op_t::character, KC_INVALID, character});
    else {
        log_write_l5(log_, "the key %u has no code", uint32_t{event.keycode});
        keep_menus_shut();
    }
}

void key_composer_t::press(uint8_t keycode, const sent_t& sent) {
    down_[keycode] = sent;
    send(sent, true);
}

void key_composer_t::send(const sent_t& sent, bool is_down) {
    if (has_keys_) {
        peer::key_t record;
        record.op = sent.op;
        record.key = sent.key;
        record.flags = static_cast<uint16_t>(locks_ | (is_down ? 0 : peer::key_t::release));
        record.code_point = sent.character;
        send_(record);
        return;
    }
    peer::virtual_key_t record;
    record.is_down = is_down;
    record.virtual_key = key_code_to_virtual_key(sent.key);
    record.flags = static_cast<uint8_t>((locks_ & peer::key_t::caps_lock ? record.caps_lock : 0) |
                                        (locks_ & peer::key_t::num_lock ? record.num_lock : 0));
    if (record.virtual_key)
        send_(record);
}

} // namespace app
